/** The name of the cache with a build's pages. Tabs hold a lock of the same name as long as they may load from it. */
export const pagesOfBuild = (buildId: string) => `nadri-pages:${buildId}`;
