/** Set by a release build; without them the application has those of a development run. */
export function releaseSettings(): Record<string, string> {
  const {
    NADRI_RELEASE_API_ORIGIN: api,
    NADRI_RELEASE_WEB_ORIGIN: web,
    NADRI_RELEASE_PRIVACY_EMAIL: email,
  } = process.env;
  return api && web && email
    ? {
        __NADRI_API_ORIGIN__: JSON.stringify(api),
        __NADRI_WEB_ORIGIN__: JSON.stringify(web),
        __NADRI_PRIVACY_EMAIL__: JSON.stringify(email),
      }
    : {};
}
