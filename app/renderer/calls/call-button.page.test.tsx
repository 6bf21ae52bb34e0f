/*
 * Checks when the call button is enabled, by rendering it inside the three contexts it depends on.
 * The relationship is put into a real cache before rendering, so that the button finds it at once.
 * With both conditions true the button must be enabled, with one of them false it must be
 * disabled.
 */
import type { Chat } from '@nadri/api-client';
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { type PageActions, PageActionsContext } from '../core/page-actions';
import { RelationshipCache } from '../people/relationship-cache';
import type { Relationships } from '../people/relationships';
import { RelationshipsContext } from '../people/relationships-context';
import { CallButton, CanCallContext } from './call-button';

// Each case renders a button of its own, and `getByRole` throws if one from an earlier case is
// still there.
afterEach(cleanup);

it.each([
  [true, true],
  [false, true],
  [true, false],
])('offers a call to people who accept messages (%s), outside of other calls (%s)', (canMessage, canCall) => {
  const cache = new RelationshipCache();
  // The id is the same as `directUserId` of the chat below, which is what the button looks up.
  cache.set({ counterpartUserId: 'boris', canMessage, canSendRequest: false, requests: [] });
  const relationships = { cache, show: () => () => {} } as unknown as Relationships;
  render(
    <PageActionsContext value={{ startCall() {} } as unknown as PageActions}>
      <RelationshipsContext value={relationships}>
        <CanCallContext value={canCall}>
          <CallButton chat={{ id: 'chat', type: 'direct', directUserId: 'boris' } as Chat} />
        </CanCallContext>
      </RelationshipsContext>
    </PageActionsContext>,
  );
  expect(screen.getByRole<HTMLButtonElement>('button').disabled).toBe(!(canMessage && canCall));
});
