/* Made by the build from the data of the emoji packages. */

declare module 'virtual:emoji-catalog' {
  const catalog: import('@nadri/api-client').CatalogEmoji[];
  export default catalog;
}

declare module 'virtual:emoji-characters' {
  const names: Record<string, string>;
  export default names;
}

declare module 'virtual:emoji-pictures' {
  const pictures: {
    icons: Record<string, import('./emoji-pictures').EmojiIcon>;
    width?: number;
    height?: number;
  };
  export default pictures;
}

/** The name and version of the set of pictures. */
declare module 'virtual:emoji-version' {
  const version: string;
  export default version;
}

/** Who made the pictures, and under which licence they are used. */
declare module 'virtual:emoji-attribution' {
  const text: string;
  export default text;
}
