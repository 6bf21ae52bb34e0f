/** Drops the characters that reverse the order of what follows: they make a name ending in ".exe" look like "exe.pdf". */
export function withoutDirectionMarks(text: string): string {
  return text.replace(/[\u202a-\u202e\u2066-\u2069]/g, '');
}
