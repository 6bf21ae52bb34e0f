/*
 * Checks the limit on simultaneous loads with promises that the test settles by hand, in an order
 * it chooses.
 */
import { expect, test, vi } from 'vitest';
import { linkPreviewCache } from './link-preview-cache';

test('two previews are fetched at a time, so that slow sites hold up nothing else', async () => {
  const asked: ((error?: Error) => void)[] = [];
  const fetchPreview = vi.fn(
    (url: string) =>
      new Promise<never>((resolve, reject) => {
        // Position in `asked` follows the order of the calls: calling an entry with an error
        // rejects that load, without one fulfils it.
        asked.push((error) => (error ? reject(error) : resolve({ url } as never)));
      }),
  );
  const loads = ['a', 'b', 'c', 'd'].map((url) => linkPreviewCache.load(url, fetchPreview));
  expect(fetchPreview).toHaveBeenCalledTimes(2);
  // A failure must free its place as well: `c` starts while `a` is still waiting.
  asked[1]?.(new Error('lost'));
  await expect(loads[1]).rejects.toThrow('lost');
  await vi.waitFor(() => expect(fetchPreview.mock.calls.flat()).toEqual(['a', 'b', 'c']));
  asked[0]?.();
  asked[2]?.();
  await vi.waitFor(() => expect(fetchPreview).toHaveBeenCalledTimes(4));
  asked[3]?.();
  expect(await loads[3]).toEqual({ url: 'd' });
});
