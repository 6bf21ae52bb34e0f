/** The few parts of the package that we call; it comes without types. */
declare module 'x11' {
  import type { EventEmitter } from 'node:events';

  export interface XDisplay {
    client: XClient;
    screen: { root: number; root_depth: number; pixel_width: number; pixel_height: number }[];
  }

  /** Requests take their arguments and, where they have an answer, a callback. */
  export interface XClient extends EventEmitter {
    AllocID(): number;
    terminate(): void;
    require(extension: string, callback: (error: Error | null, extension: XRequests) => void): void;
    // biome-ignore lint/suspicious/noExplicitAny: the requests are made from templates.
    [request: string]: any;
  }

  // biome-ignore lint/suspicious/noExplicitAny: as above.
  export type XRequests = Record<string, any>;

  const x11: {
    createClient(
      options: { display?: string },
      callback: (error: Error | null, display: XDisplay) => void,
    ): XClient;
    eventMask: Record<string, number>;
  };
  export default x11;
}
