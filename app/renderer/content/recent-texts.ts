/** Caches a result for each recently used text, up to a total length of these texts. */
export class RecentTexts<Value> {
  private readonly values = new Map<string, Value>();
  private length = 0;

  constructor(private readonly maxLength: number) {}

  get(text: string, compute: () => Value): Value {
    const known = this.values.get(text);
    if (known !== undefined) {
      this.values.delete(text);
      this.values.set(text, known);
      return known;
    }
    const value = compute();
    this.set(text, value);
    return value;
  }

  private set(text: string, value: Value): void {
    this.values.set(text, value);
    this.length += text.length;
    for (const oldest of this.values.keys()) {
      if (this.length <= this.maxLength || oldest === text) break;
      this.values.delete(oldest);
      this.length -= oldest.length;
    }
  }
}
