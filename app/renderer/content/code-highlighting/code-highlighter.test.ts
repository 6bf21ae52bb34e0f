/*
 * Checks the markup that highlightCode returns, and how CodeHighlighter deals with a worker that
 * never answers. The second test replaces the worker with a fake and the clock with fake timers,
 * so the time limit passes without waiting.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { CodeHighlighter, HIGHLIGHT_LIMIT_MS } from './code-highlighter';
import { highlightCode } from './highlight-code';

afterEach(() => vi.useRealTimers());

test('only code of a known language is marked, and its own markup is escaped', () => {
  expect(highlightCode('const a = "<b>"', 'js')).toBe(
    '<span class="hljs-keyword">const</span> a = <span class="hljs-string">&quot;&lt;b&gt;&quot;</span>',
  );
  expect(highlightCode('a', 'no-such-language')).toBeNull();
  // Known languages give null too when the code is too much: here 90,000 characters in short
  // lines, below 50,000 in a single line.
  expect(highlightCode('1;\n'.repeat(30_000), 'js')).toBeNull();
  expect(highlightCode('a'.repeat(50_000), 'js')).toBeNull();
});

test('code that takes too long stays plain, its worker ends, and the next block gets a new one', async () => {
  vi.useFakeTimers();
  const ended: number[] = [];
  let started = 0;
  const highlighter = new CodeHighlighter(() => {
    started += 1;
    const number = started;
    // Answers in a microtask, as the highlighter can set onmessage only after the factory has
    // returned the worker.
    const respond = (data: unknown) =>
      void Promise.resolve().then(() => worker.onmessage?.call(worker as Worker, { data } as MessageEvent));
    const worker: Pick<Worker, 'postMessage' | 'terminate' | 'onmessage' | 'onerror'> = {
      onmessage: null,
      onerror: null,
      postMessage: ({ code }: { code: string }) =>
        code !== 'endless' && respond({ markup: `<i>${code}</i>` }),
      terminate: () => ended.push(number),
    };
    respond('ready');
    return worker;
  });
  const results = ['a', 'endless', 'b'].map((code) => highlighter.highlight(code, 'js'));
  expect(await results[0]).toBe('<i>a</i>');
  await vi.advanceTimersByTimeAsync(HIGHLIGHT_LIMIT_MS);
  expect(await Promise.all(results)).toEqual(['<i>a</i>', null, '<i>b</i>']);
  // The clock isn't advanced again, and the counts below show no third worker: code that once ran
  // out of time is answered with null without another attempt.
  expect(await highlighter.highlight('endless', 'js')).toBeNull();
  expect([started, ended]).toEqual([2, [1]]);
});
