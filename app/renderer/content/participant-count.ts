/**
 * Formats a participant count with the Russian noun form that its last digits require.
 */
export function participantCountLabel(count: number): string {
  return `${count.toLocaleString('ru-RU')} ${participantsWord(count)}`;
}

function participantsWord(count: number): string {
  const lastTwo = count % 100;
  const last = count % 10;
  // Goes first: 11 ends in 1 but takes the plural, unlike 21.
  if (lastTwo >= 11 && lastTwo <= 14) return 'участников';
  if (last === 1) return 'участник';
  return last >= 2 && last <= 4 ? 'участника' : 'участников';
}
