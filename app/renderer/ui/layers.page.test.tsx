/*
 * Checks that dialogs, menus and bare layers behave as one stack: Escape reaches only the top one,
 * and a dialog that appears by itself takes over from an open menu. The tests drive the rendered
 * components by clicks and keys, and two of them also add layers directly through openLayer. They
 * share the module's list of open layers and its keydown listener on the window, so a layer left
 * open would change the next test. Popups may open, close and move the focus with a delay, hence
 * the waitFor calls.
 */
import { act, cleanup, render, screen, waitFor } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { useLayoutEffect, useState } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { AlertDialog, AlertDialogContent, ConfirmDialog } from './alert-dialog';
import { Dialog, DialogContent, DialogHeader, DialogTrigger } from './dialog';
import { closeTopLayer, isUnderModalLayer, openLayer, subscribeToLayers, useLayer } from './layers';
import { Menu, MenuContent, MenuItem, MenuTrigger, SubMenu } from './menu';

// Unmounting also takes the components' layers off the shared list.
afterEach(cleanup);

/** Two dialogs side by side, neither opened from within the other, and a menu in the first. */
function Screen({ onConfirm = () => {} }: { onConfirm?: () => unknown }) {
  const [asking, setAsking] = useState(false);
  return (
    <>
      <Dialog>
        <DialogTrigger>Группа</DialogTrigger>
        <DialogContent>
          <DialogHeader title="Информация о группе" />
          <input aria-label="Название" />
          <button type="button" onClick={() => setAsking(true)}>
            Удалить
          </button>
          <Menu>
            <MenuTrigger>Действия</MenuTrigger>
            <MenuContent>
              <SubMenu label="Переместить">
                <MenuItem>Планёрка</MenuItem>
              </SubMenu>
            </MenuContent>
          </Menu>
        </DialogContent>
      </Dialog>
      <ConfirmDialog
        open={asking}
        title="Удалить группу?"
        confirmLabel="Да"
        onConfirm={onConfirm}
        onClose={() => setAsking(false)}
      />
    </>
  );
}

/**
 * Plain selectors also find what a modal popup hides from assistive technology, which getByRole
 * would skip. The match is exact, so an alertdialog isn't taken for a dialog.
 */
const dialog = () => document.querySelector('[role="dialog"]');
const question = () => document.querySelector('[role="alertdialog"]');
/**
 * Looks inside the item, since MenuItem and SubMenu wrap their text in a span. Gives null once the
 * item is gone.
 */
const item = (name: string) => screen.queryByText(name, { selector: '[role="menuitem"] *' });

async function openQuestion(onConfirm?: () => unknown) {
  const user = userEvent.setup();
  render(<Screen onConfirm={onConfirm} />);
  await user.click(screen.getByText('Группа'));
  await user.click(screen.getByText('Удалить'));
  return user;
}

it('closes one layer with each Escape, the top one first', async () => {
  const user = await openQuestion();
  expect(question()).not.toBeNull();
  expect(isUnderModalLayer()).toBe(true);
  // Nothing in the question has the focus, so every open dialog of the kit hears the key.
  act(() => (document.activeElement as HTMLElement).blur());
  await user.keyboard('{Escape}');
  await waitFor(() => expect(question()).toBeNull());
  expect(dialog()).not.toBeNull();

  await user.click(screen.getByText('Действия'));
  await user.keyboard('{ArrowDown}{ArrowRight}');
  await waitFor(() => expect(item('Планёрка')).not.toBeNull());
  // A submenu is no layer of its own, as SubMenu doesn't call usePopupLayer. The kit closes it,
  // and the window's listener must not take the same key for the menu.
  await user.keyboard('{Escape}');
  await waitFor(() => expect(item('Планёрка')).toBeNull());
  expect(item('Переместить')).not.toBeNull();
  await user.keyboard('{Escape}');
  await waitFor(() => expect(item('Переместить')).toBeNull());
  expect(dialog()).not.toBeNull();

  await user.keyboard('{Escape}');
  await waitFor(() => expect(dialog()).toBeNull());
  expect(isUnderModalLayer()).toBe(false);
  await waitFor(() => expect(document.activeElement).toBe(screen.getByText('Группа')));
});

it('leaves Escape to a control that uses it, and to a picker above a dialog', async () => {
  const user = userEvent.setup();
  render(<Screen />);
  await user.click(screen.getByText('Группа'));
  const field = screen.getByLabelText('Название');
  await user.click(field);
  // Acts as a control that uses Escape itself: closeOnEscape sees defaultPrevented on a target
  // that isn't aria-disabled and leaves the dialog alone. Just once, so that the next Escape gets
  // through.
  field.addEventListener('keydown', (event) => event.preventDefault(), { once: true });
  await user.keyboard('{Escape}');
  expect(dialog()).not.toBeNull();

  const changed = vi.fn();
  const unsubscribe = subscribeToLayers(changed);
  const picker = { modal: false, close: vi.fn(() => remove()) };
  const remove = openLayer(picker);
  await user.keyboard('{Escape}');
  expect(picker.close).toHaveBeenCalledOnce();
  // Once for opening the picker and once for removing it; the dialog below causes no call.
  expect(changed).toHaveBeenCalledTimes(2);
  expect(dialog()).not.toBeNull();

  act(() => void closeTopLayer());
  await waitFor(() => expect(dialog()).toBeNull());
  expect(closeTopLayer()).toBe(false);
  unsubscribe();
});

it('keeps a question open while its action runs, and shows there why it failed', async () => {
  let fail = (_: Error) => {};
  // The executor runs when the action is called, so fail becomes the promise's reject only after
  // the click on the confirm button.
  const user = await openQuestion(() => new Promise((_, reject) => (fail = reject)));
  vi.spyOn(console, 'error').mockImplementation(() => {});
  await user.click(screen.getByText('Да'));
  // The action is still pending here, so Escape must not take away the place where its error will
  // show.
  await user.keyboard('{Escape}');
  expect(question()).not.toBeNull();
  await act(async () => fail(new Error('Нет прав')));
  expect(screen.getByRole('alert').textContent).toContain('Не удалось');
  expect(document.activeElement).toBe(screen.getByText('Да'));
  await user.click(screen.getByText('Отмена'));
  await waitFor(() => expect(question()).toBeNull());
  expect(dialog()).not.toBeNull();
});

it('closes an open menu when a dialog appears by itself', async () => {
  const user = userEvent.setup();
  const menu = (isCalled: boolean) => (
    <>
      <Menu>
        <MenuTrigger>Действия</MenuTrigger>
        <MenuContent>
          <MenuItem>Ответить</MenuItem>
        </MenuContent>
      </Menu>
      <Dialog open={isCalled}>
        <DialogContent>
          <DialogHeader title="Входящий звонок" />
        </DialogContent>
      </Dialog>
    </>
  );
  const { rerender } = render(menu(false));
  await user.click(screen.getByText('Действия'));
  await waitFor(() => expect(item('Ответить')).not.toBeNull());
  // No click happens here that could close the menu. It goes because usePopupLayer marks it as
  // passing, and openLayer closes passing layers when a modal one opens.
  rerender(menu(true));
  await waitFor(() => expect(item('Ответить')).toBeNull());
  await waitFor(() => expect(dialog()?.contains(document.activeElement)).toBe(true));
});

it.each(['a dialog', 'a question'])('lets %s open over a call that has come in meanwhile', async (kind) => {
  const user = userEvent.setup();
  // The inner popup comes before the call in the tree but opens after it, so the order of opening
  // has to decide what lies on top.
  const screenWith = (isCalled: boolean, isAsked: boolean, close = () => {}) => (
    <>
      <Dialog open>
        <DialogContent>
          <DialogHeader title="Встреча" />
          {kind === 'a dialog' ? (
            <Dialog open={isAsked} onOpenChange={close}>
              <DialogContent>Разрешить запись?</DialogContent>
            </Dialog>
          ) : (
            <AlertDialog open={isAsked} onOpenChange={close}>
              <AlertDialogContent>Разрешить запись?</AlertDialogContent>
            </AlertDialog>
          )}
        </DialogContent>
      </Dialog>
      <Dialog open={isCalled}>
        <DialogContent>Входящий звонок</DialogContent>
      </Dialog>
    </>
  );
  // What comes last in the document is drawn on top.
  const top = () => [...document.querySelectorAll('[role$="dialog"]')].at(-1);
  const expectOnTop = (text: string) =>
    waitFor(() => {
      expect(top()?.textContent).toContain(text);
      expect(top()?.contains(document.activeElement)).toBe(true);
    });
  const { rerender } = render(screenWith(false, false));
  await expectOnTop('Встреча');
  rerender(screenWith(true, false));
  await expectOnTop('Входящий звонок');
  // The popups are controlled, so Escape closes the inner one only because this callback renders
  // it again with isAsked false. The call stays open.
  rerender(screenWith(true, true, () => rerender(screenWith(true, false))));
  await expectOnTop('Разрешить запись?');
  await user.keyboard('{Escape}');
  await expectOnTop('Входящий звонок');
});

function Opened({ close }: { close: () => void }) {
  useLayer(true, { modal: true, close });
  return null;
}

function EscapeWhenDrawn() {
  // Siblings run their layout effects in order, so this one comes after that of Opened and before
  // the passive effects of the same render. Were useLayer to register in useEffect, the list would
  // hold only the lower layer and the key would close that.
  useLayoutEffect(() => {
    window.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }));
  }, []);
  return null;
}

it('closes a layer by an Escape that comes as soon as it is drawn, not the one below', () => {
  const closed: string[] = [];
  const remove = openLayer({ modal: true, close: () => closed.push('below') });
  render(
    <>
      <Opened close={() => closed.push('top')} />
      <EscapeWhenDrawn />
    </>,
  );
  // Neither close function removes its layer, so this one is taken off by hand and the other by
  // cleanup.
  remove();
  expect(closed).toEqual(['top']);
});
