/*
 * Checks that Cyrillic look-alikes and capitals in a typed transfer code become the code as shown.
 */
import { expect, it } from 'vitest';
import { formatTransferCode } from './transfer-code';

it('accepts a code whose digits look right but were typed with a Russian keyboard', () => {
  const shown = '84c6 723d a806 04bc 2c17 6eb0';
  const typed = '84с6 723d а806 04bс 2С17 6еВ0';
  // Proves that every а and с typed above is Cyrillic.
  expect(typed).not.toMatch(/[ac]/);
  expect(formatTransferCode(typed)).toBe(shown);
});
