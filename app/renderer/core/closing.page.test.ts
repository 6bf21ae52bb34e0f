/*
 * Checks that `finishBeforeClosing` waits for an action started through `useAction` until its last
 * step is done.
 */
import { act, renderHook } from '@testing-library/react';
import { expect, test } from 'vitest';
import { finishBeforeClosing } from './closing';
import { useAction } from './forms/use-action';

test('what a button does in several steps is not left half done by closing the application', async () => {
  const { result } = renderHook(() => useAction());
  const steps: string[] = [];
  const step = async (name: string) => {
    // The timer makes each step end later, so closing begins with both still open.
    await new Promise((resolve) => setTimeout(resolve));
    steps.push(name);
  };
  await act(async () => {
    // Not awaited: only the closing below may wait for it.
    void result.current.run(async () => {
      await step('open to a role');
      await step('closed to everybody');
    });
    await finishBeforeClosing();
  });
  expect(steps).toEqual(['open to a role', 'closed to everybody']);
});
