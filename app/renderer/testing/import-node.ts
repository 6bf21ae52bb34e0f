/** Loads a module of the Node side for tests of page code; a plain import would bring Node's types to every page. */
export function importNode<Module>(specifier: string): Promise<Module> {
  return import(/* @vite-ignore */ specifier);
}
