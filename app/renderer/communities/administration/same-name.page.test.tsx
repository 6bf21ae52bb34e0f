/*
 * Renders the permission overrides editor for a channel with two members who share a display name,
 * and checks that their pictures differ. A stubbed client supplies the data, so the whole path
 * from loading to the drawn list runs without a server.
 */
import type { CommunitiesClient } from '@nadri/api-client';
import { cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { SignedInContext } from '../../core/account-context';
import { playHeights } from '../../testing/stub-layout';
import { Communities } from '../communities';
import { CommunitiesContext } from '../communities-context';
import { quietPage } from '../testing/quiet-page';
import { PermissionOverridesEditor } from './permission-overrides-editor';

afterEach(cleanup);

it('tells two neighbours of one name apart when a channel is opened to one of them', async () => {
  playHeights(() => 400);
  const channel = { id: 'board', name: 'Правление', type: 'text', categoryId: null };
  const house = { id: 'house', name: 'Дом 7', ownerId: 'galina', categories: [], channels: [channel] };
  // Name, roles and missing avatar are the same for both, so only the user id can make the
  // pictures differ.
  const vera = (userId: string) => ({ userId, displayName: 'Вера', roles: [], avatarUrl: null });
  const answers: Record<string, object> = {
    getRoles: { roles: [] },
    getMembers: { members: [vera('from flat 31'), vera('from flat 44')] },
    getChannelPermissionOverrides: { overrides: [], syncState: 'custom' },
    getEffectiveChannelPermissions: { details: [] },
  };
  const communities = new Communities({
    userId: 'galina',
    communitiesApi: new Proxy({} as CommunitiesClient, {
      // Any method asked for exists and resolves: to its entry in the answers, or to an empty
      // object.
      get: (_, name: string) => async () => answers[name] ?? {},
    }),
    ...quietPage,
  });
  render(
    <SignedInContext value={{ user: { id: 'galina' } } as never}>
      <CommunitiesContext value={communities}>
        <PermissionOverridesEditor community={house as never} channel={channel as never} />
      </CommunitiesContext>
    </SignedInContext>,
  );
  const entries = await screen.findAllByRole('button', { name: /^Вера/ });
  const faces = entries.map((entry) => entry.querySelector('svg')?.outerHTML);
  expect(faces).toHaveLength(2);
  // If neither entry had an svg, both values would be undefined and this would fail as well.
  expect(faces[0]).not.toBe(faces[1]);
});
