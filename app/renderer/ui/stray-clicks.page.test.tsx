/*
 * Checks which clicks `refuseStrayClicks` lets through when the page changes between a press and a
 * click. The tests install it with `listenDuringTest`, send a press and then a click with the
 * browser's count, and rerender in between. What matters is whether the handlers have run, or
 * whether the event was cancelled.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { listenDuringTest } from '../testing/listen-during-test';
import { ConfirmDialog } from './alert-dialog';
import { refuseStrayClicks } from './stray-clicks';

afterEach(cleanup);

/** `count` is the browser's: the second click of a double click has 2. */
function click(element: Element, count: number, pointerType = 'mouse'): void {
  // The press has to come first: the click is judged by the presses remembered so far.
  fireEvent.pointerDown(element, { pointerType });
  fireEvent.click(element, { detail: count });
}

/**
 * The first click puts a dialog on the page, so the second one meets an element that wasn't there
 * before.
 */
function Deletion({ onDelete }: { onDelete: () => void }) {
  const [isAsking, setAsking] = useState(false);
  return (
    <>
      <button type="button" onClick={() => setAsking(true)}>
        Удалить
      </button>
      <ConfirmDialog
        open={isAsking}
        title="Удалить группу?"
        confirmLabel="Да"
        onConfirm={onDelete}
        onClose={() => setAsking(false)}
      />
    </>
  );
}

it.each([
  ['double click', 'mouse', 2],
  ['double tap', 'touch', 1],
])('does not answer a question with the rest of the %s that has raised it', async (_, pointerType, count) => {
  // For the mouse, the count of 2 points back to the press on "Удалить", whose path doesn't hold
  // the new button. A finger's click says 1, and the two quick presses at one spot are counted
  // instead.
  listenDuringTest(refuseStrayClicks);
  const onDelete = vi.fn();
  render(<Deletion onDelete={onDelete} />);
  click(screen.getByText('Удалить'), 1, pointerType);
  const answer = await screen.findByText('Да');
  click(answer, count, pointerType);
  click(document.querySelector('[data-slot="alert-dialog-overlay"]')!, count, pointerType);
  expect(onDelete).not.toHaveBeenCalled();
  // Keys and screen readers click without a pointer.
  fireEvent.click(answer, { detail: 0 });
  expect(onDelete).toHaveBeenCalledOnce();
});

it('leaves the focus where the first click of a double click has put it', () => {
  listenDuringTest(refuseStrayClicks);
  render(
    <>
      <button type="button">Написать</button>
      <main>Чат</main>
    </>,
  );
  // `fireEvent` returns false if the event was cancelled, and a cancelled `mousedown` doesn't move
  // the focus.
  const press = (text: string, detail: number) => {
    fireEvent.pointerDown(screen.getByText(text), { pointerType: 'mouse' });
    return fireEvent.mouseDown(screen.getByText(text), { detail });
  };
  // Only the second is refused: its count of 2 leads to the press on the button, while a count of
  // 1 starts anew.
  expect([press('Написать', 1), press('Чат', 2), press('Чат', 1)]).toEqual([true, false, true]);
});

it.each([
  ['gets its click if it has opened a menu', { 'aria-expanded': false }, { 'aria-expanded': true }, 1],
  [
    'gets no click if it would do something else now',
    { 'data-purpose': 'stop' },
    { 'data-purpose': 'start' },
    0,
  ],
])('a button that changes while it is held down %s', (_, before, after, clicks) => {
  // The rerender keeps the same DOM element, so only the changed attribute can make the
  // difference. With a count of 1, a changed `data-purpose` is refused and a changed
  // `aria-expanded` is not.
  listenDuringTest(refuseStrayClicks);
  const onClick = vi.fn();
  const { rerender } = render(<button type="button" {...before} onClick={onClick} />);
  fireEvent.pointerDown(screen.getByRole('button'), { pointerType: 'mouse' });
  rerender(<button type="button" {...after} onClick={onClick} />);
  fireEvent.click(screen.getByRole('button'), { detail: 1 });
  expect(onClick).toHaveBeenCalledTimes(clicks);
});

it('keeps every click on what stays under the pointer, unless it does something else now', () => {
  listenDuringTest(refuseStrayClicks);
  const onMute = vi.fn();
  const onJoin = vi.fn();
  const onOpen = vi.fn();
  const buttons = (isOn: boolean) => (
    <>
      <button type="button" onClick={onMute}>
        {isOn ? <b>Выключить</b> : <i>Включить</i>}
      </button>
      <button type="button" data-purpose={isOn ? 'leave' : 'join'} onClick={onJoin}>
        {isOn ? 'Выйти' : 'Войти'}
      </button>
      <button type="button" aria-expanded={isOn} onClick={onOpen}>
        Меню
      </button>
      <label>
        Запомнить
        <input type="checkbox" />
      </label>
    </>
  );
  // The text sits in a `b` or an `i`, so the rerender replaces the click's target. The button
  // around it is the same, and both clicks count.
  const { rerender } = render(buttons(true));
  click(screen.getByText('Выключить'), 1);
  rerender(buttons(false));
  click(screen.getByText('Включить'), 2);
  expect(onMute).toHaveBeenCalledTimes(2);

  // Here the button also stays, but its purpose goes from "join" to "leave", so the second click
  // is dropped.
  click(screen.getByText('Войти'), 1);
  rerender(buttons(true));
  click(screen.getByText('Выйти'), 2);
  expect(onJoin).toHaveBeenCalledOnce();

  // On a second click a changed `aria-expanded` does count: the menu that the first click opened
  // isn't closed again.
  rerender(buttons(false));
  click(screen.getByText('Меню'), 1);
  rerender(buttons(true));
  click(screen.getByText('Меню'), 2);
  expect(onOpen).toHaveBeenCalledOnce();

  const field = screen.getByRole<HTMLInputElement>('checkbox');
  click(screen.getByText('Запомнить'), 1);
  click(screen.getByText('Запомнить'), 2);
  // A browser also counts the clicks that a label passes on.
  fireEvent.click(field, { detail: 2 });
  // Three toggles leave the box checked; if one of them were swallowed, it would end unchecked.
  expect(field.checked).toBe(true);
});
