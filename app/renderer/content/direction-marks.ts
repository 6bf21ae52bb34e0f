/** Drops the characters that reverse the order of what follows: with them "exe.pdf" is shown for a name ending in ".exe". */
export function withoutDirectionMarks(text: string): string {
  return text.replace(/[\u202a-\u202e\u2066-\u2069]/g, '');
}
