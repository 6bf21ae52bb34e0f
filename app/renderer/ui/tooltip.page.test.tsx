/*
 * Checks that an open tooltip lets the pointer through to what lies beneath it.
 */
import { render, screen } from '@testing-library/react';
import { expect, it } from 'vitest';
import { Tooltip } from './tooltip';

it('takes no clicks from the buttons that it covers', async () => {
  render(
    <Tooltip text="Участники сообщества">
      <button type="button">Участники</button>
    </Tooltip>,
  );
  // Focus opens the tooltip; the parent of its text is the positioner.
  screen.getByRole('button').focus();
  const { parentElement: place } = await screen.findByText('Участники сообщества');
  expect(getComputedStyle(place!).pointerEvents).toBe('none');
});
