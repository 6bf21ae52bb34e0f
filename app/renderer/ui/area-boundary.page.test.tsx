/*
 * Breaks and mends a child of the boundary through a flag, and checks that its neighbour stays and
 * that the child returns after a click or a new place.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { AreaBoundary } from './area-boundary';

afterEach(cleanup);

let isBroken: boolean;

function Area() {
  if (isBroken) throw new Error('broken');
  return <p>Чат</p>;
}

test('what cannot be drawn leaves the rest of the window, and is tried again on request and in another place', () => {
  // Keeps React's report of the caught error out of the output.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  isBroken = true;
  const page = (place: string) => (
    <>
      <p>Список</p>
      <AreaBoundary place={place}>
        <Area />
      </AreaBoundary>
    </>
  );
  const { rerender } = render(page('a'));
  expect(screen.getByText('Список')).toBeDefined();
  // Mended before the click, because the retry draws Area at once.
  isBroken = false;
  fireEvent.click(screen.getByRole('button', { name: 'Повторить' }));
  expect(screen.getByText('Чат')).toBeDefined();

  isBroken = true;
  rerender(page('b'));
  expect(screen.getByRole('alert')).toBeDefined();
  isBroken = false;
  // The new place alone clears the failure from 'b', without a click.
  rerender(page('c'));
  expect(screen.getByText('Чат')).toBeDefined();
});
