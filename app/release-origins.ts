/** Set by a release build; without them the origins come at run time. */
export function releaseOrigins(): Record<string, string> {
  const { NADRI_RELEASE_API_ORIGIN: api, NADRI_RELEASE_WEB_ORIGIN: web } = process.env;
  return api && web
    ? { __NADRI_API_ORIGIN__: JSON.stringify(api), __NADRI_WEB_ORIGIN__: JSON.stringify(web) }
    : {};
}
