/** The part's method as a function of its own. */
export const method = <Part extends object, Name extends keyof Part>(part: Part, name: Name): Part[Name] =>
  (part[name] as (...input: unknown[]) => unknown).bind(part) as Part[Name];

/** Offers methods of several parts as its own, so that callers need not know which part has them. */
export abstract class Facade<Parts> {
  constructor(protected readonly parts: Parts) {}
}
