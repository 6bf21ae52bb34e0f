import { expect, test, vi } from 'vitest';
import { searchMessageFragments } from './local-content';
import { plainPreview } from './markdown/plain-preview';

vi.mock('./markdown/plain-preview', async (original) => {
  const real = await original<typeof import('./markdown/plain-preview')>();
  return { plainPreview: vi.fn(real.plainPreview) };
});

test('a search reads the markup of those messages only that may have its words', () => {
  const messages = Array.from({ length: 20_000 }, (_, index) => ({
    id: `m${index}`,
    text: index === 7 ? 'Видели **зеб**ру в парке' : `Встреча в 10:30\nу входа ${index}`,
    senderId: 'anna',
    createdAt: '2026-01-01',
  }));
  const started = performance.now();
  expect(searchMessageFragments(messages, 'зебру')).toHaveLength(1);
  console.log(`${Math.round(performance.now() - started)} ms`);
  expect(vi.mocked(plainPreview).mock.calls.length).toBeLessThan(100);
});
