/*
 * Tests the picker against a made-up catalogue: moving and choosing by keyboard across rows that
 * aren't drawn yet, searching, and recovering from a failed load.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { emojiCatalog } from '../../content/emoji/emoji-catalog';
import EmojiPicker from './emoji-picker';

/**
 * 400 entries make 50 rows of 8, far more than the grid draws at once.
 */
const names = Array.from({ length: 400 }, (_, index) => `имя ${index}`);
const entries = names.map((nameRu, index) => ({ emoji: `e${index}`, nameEn: 'x', nameRu, sortOrder: index }));

beforeEach(() => {
  // The cached list is a getter, hence 'get'. It fills the first drawing, and the mocked load
  // answers the effect that follows.
  vi.spyOn(emojiCatalog, 'cached', 'get').mockReturnValue(entries);
  vi.spyOn(emojiCatalog, 'load').mockResolvedValue(entries);
});
afterEach(() => {
  cleanup();
  vi.restoreAllMocks();
});

test('arrows move over the whole grid, of which only a part is drawn', async () => {
  const chosen = vi.fn();
  render(<EmojiPicker recent={['🔥']} onSelect={chosen} />);
  const grid = await screen.findByRole('grid', { name: 'Все эмодзи' });
  expect(screen.getAllByRole('gridcell').length).toBeLessThan(150);
  screen.getByRole('gridcell', { name: 'имя 0' }).focus();
  // 30 steps down from cell 0 lead to 30 × 8 = 240, and one to the right to 241.
  for (let step = 0; step < 30; step += 1) fireEvent.keyDown(grid, { key: 'ArrowDown' });
  fireEvent.keyDown(grid, { key: 'ArrowRight' });
  expect(document.activeElement?.getAttribute('aria-label')).toBe('имя 241');
  fireEvent.keyDown(grid, { key: 'Enter' });
  // From 241 the steps of 8 would pass the end, so the last ones stop at 399.
  for (let step = 0; step < 30; step += 1) fireEvent.keyDown(grid, { key: 'ArrowDown' });
  fireEvent.keyDown(grid, { key: ' ' });
  fireEvent.click(screen.getByRole('button', { name: 'Вставить 🔥' }));
  expect(chosen.mock.calls).toEqual([['e241'], ['e399'], ['🔥']]);

  // Matches 39 and 390 to 399, 11 names in all. The grid starts anew for the query, so its first
  // result is the one Tab reaches, although 399 was active before.
  fireEvent.change(screen.getByRole('textbox'), { target: { value: 'имя 39' } });
  expect(screen.queryByText('Последние')).toBeNull();
  expect(screen.getAllByRole('gridcell')).toHaveLength(11);
  expect(screen.getByRole('gridcell', { name: 'имя 39' }).tabIndex).toBe(0);
});

test('a catalogue that can not be loaded shows an error and can be loaded again', async () => {
  vi.spyOn(emojiCatalog, 'cached', 'get').mockReturnValue([]);
  // Only the first load fails. The one after the retry resolves with the entries set up in
  // beforeEach, and it has to be forced.
  const load = vi.spyOn(emojiCatalog, 'load').mockRejectedValueOnce(new Error('offline'));
  render(<EmojiPicker recent={[]} onSelect={() => {}} />);
  expect(screen.getByText('Загрузка каталога эмодзи…')).toBeDefined();
  fireEvent.click(await screen.findByRole('button', { name: 'Повторить' }));
  await screen.findByRole('gridcell', { name: 'имя 0' });
  expect(load).toHaveBeenLastCalledWith({ force: true });
});
