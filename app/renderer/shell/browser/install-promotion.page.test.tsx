/*
 * Checks the install offer together with a real WebAppController and BusyState, the account's
 * activities being small stores. Writing must leave the offer in place, whereas a call must remove
 * it until the activity is released.
 */
import { act, render, screen } from '@testing-library/react';
import { expect, it } from 'vitest';
import { createStore } from 'zustand/vanilla';
import { WebAppController } from '../../platform/browser/web-app-controller';
import { BusyState } from './busy-state';
import { InstallPromotion } from './install-promotion';

it('stays while the user writes, though a newer version waits for the text, and leaves for a call', () => {
  const webApp = new WebAppController();
  // With canPrompt set, the offer has a method of installing and can appear at all.
  webApp.state.setState({ canPrompt: true });
  const composers = createStore(() => ({ hasUnsaved: false }));
  const outbox = createStore(() => ({ items: [{ durable: true }] }));
  const call = createStore(() => ({ status: 'idle' }));
  const quiet = { sessionActivity: () => 'none' };
  const stop = new BusyState(webApp, {
    call: { ...quiet, state: call },
    voice: { ...quiet, subscribe: () => () => {} },
    uploads: createStore(() => ({ jobs: [] })),
    composers,
    outbox,
    navigation: createStore(() => ({ openDialogs: [] })),
    trust: createStore(() => ({ recoverySet: '' })),
  } as never).start();
  render(<InstallPromotion webApp={webApp} />);
  // The element itself is kept, so isConnected below also proves that it wasn't replaced by a new
  // one.
  const offer = screen.getByRole('region', { name: 'Установка Nadri' });

  act(() => composers.setState({ hasUnsaved: true }));
  expect(offer.isConnected).toBe(true);
  // Asking for the update while text is unsaved yields a message instead, which goes away once the
  // text is gone.
  act(webApp.update);
  expect(webApp.state.getState().error).toContain('сохраните черновик');
  act(() => composers.setState({ hasUnsaved: false }));
  expect(webApp.state.getState().error).toBeNull();
  // A message that isn't durable counts like unsaved text, though the composers are empty.
  act(() => outbox.setState({ items: [{ durable: false }] }));
  expect(webApp.state.getState().busy).toBe(true);
  act(() => outbox.setState({ items: [] }));
  expect(webApp.state.getState().busy).toBe(false);

  act(() => call.setState({ status: 'active' }));
  expect(screen.queryByRole('region')).toBeNull();
  // The call is still 'active' here. The offer returns because stopping clears the marks, and
  // getByRole throws if it doesn't.
  act(stop);
  screen.getByRole('region');
});
