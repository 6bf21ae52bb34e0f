/*
 * Renders the open community's channels in sections, with search, collapsing, keyboard movement, a
 * context menu and dragging. ChannelList reads pins, collapsed categories, mutes and the selection
 * from shared state, groups the channels and passes each to a row. Its moving state is the mode
 * for touch drags: the menu sets it, and the hint's button, a click outside the list or the drag
 * itself ends it. useListDrag keeps one ListDrag on the list's element, which reads the latest
 * props through a ref and takes pins and destinations at the time of asking.
 */
import type { Community, CommunityChannel } from '@nadri/api-client';
import { ChevronDown, ChevronRight, Ellipsis, Pin, Plus } from 'lucide-react';
import {
  type KeyboardEvent,
  useCallback,
  useDeferredValue,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';
import { usePageActions } from '../../core/page-actions';
import { Button } from '../../ui/button';
import { ListMenu } from '../../ui/list-menu';
import { openContextMenuFrom } from '../../ui/open-context-menu';
import { isPhoneLayout } from '../../ui/phone-layout';
import { Tooltip } from '../../ui/tooltip';
import { UnreadCountBadge } from '../../ui/unread-count-badge';
import { type ChannelGroup, groupChannels, tellingCategory } from '../channel-order';
import { useCommunities, useCommunitiesState, useMutes } from '../communities-context';
import { useOpenDialog } from '../community-dialog';
import { joinButtonState, useVoiceControls } from '../voice-controls';
import styles from './channel-list.module.css';
import { ChannelListMenu } from './channel-list-menu';
import { ChannelRow } from './channel-row';
import { ListDrag } from './list-drag';

/**
 * Shared fallbacks: a new empty array on each render would make the memoized grouping run again
 * each time.
 */
const NOTHING: readonly string[] = [];
const NO_IDS: ReadonlySet<string> = new Set();
const MENU_KEY = 'menuKey';

/** What a finger moves now; otherwise it scrolls. */
type Moving = 'channels' | 'people' | null;

const ROWS_AT_FIRST = 40;

/**
 * Cuts the groups down to about ROWS_AT_FIRST lines, counting one extra for each header. With
 * groups of 30 and 20 channels, the first takes 31 of the 40, the second keeps 9 of its rows, and
 * groups after it are dropped as room is then -1.
 */
function firstRows(groups: readonly ChannelGroup[]): ChannelGroup[] {
  let room = ROWS_AT_FIRST;
  return groups.flatMap((group) => {
    if (room <= 0) return [];
    const channels = group.channels.slice(0, room);
    room -= channels.length + 1;
    return [{ ...group, channels }];
  });
}

/** The open community's channels in their sections. */
export function ChannelList({ community, query }: { community: Community; query: string }) {
  const openDialog = useOpenDialog();
  const { showChannel, joinVoice } = usePageActions();
  const voicePlace = useVoiceControls();
  const { id: communityId } = community;
  const pinnedIds = useCommunitiesState((state) => state.pinnedChannelIds[communityId]) ?? NOTHING;
  const collapsedIds = useCommunitiesState((state) => state.collapsedCategoryIds[communityId]) ?? NO_IDS;
  const mutedIds = useMutes(communityId)?.channelIds ?? NO_IDS;
  const selectedId = useCommunitiesState((state) => state.selectedChannelIds[communityId]);
  const all = useMemo(() => groupChannels(community, pinnedIds, query), [community, pinnedIds, query]);
  // What fits the window is there at once; hundreds of other rows follow when the page has time.
  const isWhole = useDeferredValue(true, false);
  const groups = useMemo(() => (isWhole ? all : firstRows(all)), [all, isWhole]);
  const [focusedKey, setFocusedKey] = useState<string | null>(null);
  const [moving, setMoving] = useState<Moving>(null);
  const list = useRef<HTMLDivElement>(null);
  const canManage = community.currentMember.effectivePermissions.includes('MANAGE_CHANNELS');
  // One channel without the right is enough to turn reordering off, both for the menu's move mode
  // and for drags of unpinned channels.
  const canReorder =
    canManage &&
    community.channels.every(({ effectivePermissions }) => effectivePermissions.includes('MANAGE_CHANNELS'));
  const marks = useListDrag({ community, list, canManage, canReorder, moving, setMoving });

  useEffect(() => {
    if (!moving) return;
    // A click outside the list ends the mode. Capture on window sees it before an element's own
    // handler can stop it.
    const leave = ({ target }: MouseEvent) => {
      if (!(target instanceof Node && list.current?.contains(target))) setMoving(null);
    };
    // The click that chose this in the menu is still on its way.
    const begin = setTimeout(() => window.addEventListener('click', leave, true));
    // Clearing the timer matters when the mode ends before the listener was added; otherwise it
    // would be added afterwards and stay.
    return () => {
      clearTimeout(begin);
      window.removeEventListener('click', leave, true);
    };
  }, [moving]);

  const open = useCallback(
    (channel: CommunityChannel) => {
      if (channel.type === 'voice' && isPhoneLayout()) openDialog({ kind: 'voice-channel', channel });
      else showChannel(channel.communityId, channel.id);
    },
    [openDialog, showChannel],
  );
  const join = useCallback(
    (channel: CommunityChannel) => {
      // Read at the moment of the call, so the callback needn't change with the voice state and
      // keeps its identity for the rows.
      const { state, transition } = voicePlace;
      const isSwitching = transition.getState().phase !== 'idle';
      const { isConnected, isDisabled } = joinButtonState(channel, state.getState(), isSwitching);
      const mayTalk = channel.type === 'voice' && channel.effectivePermissions.includes('SPEAK');
      // Does nothing for text channels, without the right to speak, when already connected or
      // barred by the button's state, and on the phone layout.
      if (mayTalk && !isConnected && !isDisabled && !isPhoneLayout())
        joinVoice(channel.communityId, channel.id);
    },
    [joinVoice, voicePlace],
  );

  // A search shows matches in collapsed categories too, without touching what is stored as
  // collapsed.
  const isSearching = query.trim() !== '';
  const isOpen = (group: ChannelGroup) => isSearching || !collapsedIds.has(group.id);
  const keys = groups.filter(isOpen).flatMap(({ channels }) => channels.map(({ id }) => id));
  // One channel row takes part in tabbing: the focused one, else the selected, else the first. An
  // id that isn't in an open section is passed over, and so is a focused category, as keys holds
  // channels only.
  const tabbableId = [focusedKey, selectedId].find((id) => id && keys.includes(id)) ?? keys[0];

  /** Up and down lead from row to row, right and left through a row's buttons. */
  function moveFocus(event: KeyboardEvent<HTMLElement>) {
    const target = event.target as HTMLElement;
    const row = target.closest('[data-menu-key]');
    const own = row?.querySelector<HTMLElement>('[data-stop]');
    if (!row || !own) return;
    // Every data-stop element in page order, category headers included; the row's own one gives
    // the place to go up or down from.
    const stops = Array.from(event.currentTarget.querySelectorAll<HTMLElement>('[data-stop]'));
    const buttons = Array.from(row.querySelectorAll('button'));
    const at = stops.indexOf(own);
    // When the focus isn't on a button, among is -1: right leads to the first button, and left
    // finds nothing.
    const among = buttons.indexOf(target as HTMLButtonElement);
    const steps: Record<string, HTMLElement | undefined> = {
      ArrowDown: stops[at + 1],
      ArrowUp: stops[at - 1],
      ArrowRight: buttons[among + 1],
      ArrowLeft: buttons[among - 1],
      Home: stops[0],
      End: stops.at(-1),
    };
    // Other keys and steps past either end give undefined and keep the browser's own behaviour.
    const next = steps[event.key];
    if (!next) return;
    event.preventDefault();
    next.focus();
  }

  return (
    <>
      <ListMenu
        keyOf={(target) =>
          moving ? null : (target.closest<HTMLElement>('[data-menu-key]')?.dataset[MENU_KEY] ?? 'space')
        }
        items={(key) =>
          (key !== 'space' || canManage) && (
            <ChannelListMenu
              menuKey={key}
              community={community}
              groups={groups}
              onMoveChannels={canReorder ? () => setMoving('channels') : null}
              onMovePeople={() => setMoving('people')}
            />
          )
        }
        rowOf={(key) =>
          list.current?.querySelector<HTMLElement>(`[data-menu-key="${key}"] [data-stop]`) ?? null
        }
      >
        {/* biome-ignore lint/a11y/noStaticElementInteractions: the keys and the focus are those of the rows inside */}
        <div
          ref={list}
          className={styles.list}
          data-moving={moving ?? undefined}
          onKeyDown={moveFocus}
          onFocus={({ target }) => {
            // Focus on any button of a row counts as focus on the row; outside the rows the key
            // goes back to null.
            const row = target.closest('[data-menu-key]');
            setFocusedKey(row?.querySelector<HTMLElement>('[data-stop]')?.dataset['stop'] ?? null);
          }}
        >
          {isSearching && groups.length === 0 && <p className={styles.nothing}>Каналы не найдены</p>}
          {groups.map((group) => (
            <section
              key={group.id}
              className={styles.section}
              aria-label={group.name ?? (group.kind === 'pinned' ? 'Закреплённые' : 'Без категории')}
              data-section-id={group.id}
              data-section-kind={group.kind}
            >
              <SectionHeader
                community={community}
                group={group}
                isCollapsed={!isOpen(group)}
                mutedIds={mutedIds}
                canManage={canManage}
              />
              {isOpen(group) && group.channels.length > 0 && (
                <ul>
                  {group.channels.map((channel) => (
                    <ChannelRow
                      key={channel.id}
                      channel={channel}
                      category={group.kind === 'pinned' ? tellingCategory(community, channel) : null}
                      menuKey={`channel:${channel.id}`}
                      isActive={channel.id === selectedId}
                      isMuted={mutedIds.has(channel.id)}
                      isMovable={moving === 'channels'}
                      tabbable={channel.id === tabbableId}
                      onOpen={open}
                      onJoin={join}
                    />
                  ))}
                </ul>
              )}
            </section>
          ))}
          {!isSearching && groups.length === 0 && (
            <p className={styles.nothing}>{canManage ? 'Создайте первый канал' : 'Здесь пока нет каналов'}</p>
          )}
        </div>
      </ListMenu>
      {moving && (
        <output className={styles.hint}>
          {moving === 'channels'
            ? 'Удерживайте канал и перетащите его'
            : 'Удерживайте участника и перетащите его в другой канал'}
          <Button small onClick={() => setMoving(null)}>
            Готово
          </Button>
        </output>
      )}
      <div ref={marks.line} className={styles.line} hidden />
      <div ref={marks.preview} className={styles.preview} hidden />
    </>
  );
}

interface SectionHeaderProps {
  community: Community;
  group: ChannelGroup;
  isCollapsed: boolean;
  mutedIds: ReadonlySet<string>;
  canManage: boolean;
}

function SectionHeader({ community, group, isCollapsed, mutedIds, canManage }: SectionHeaderProps) {
  const communities = useCommunities();
  const openDialog = useOpenDialog();
  const { kind, id, name } = group;
  if (kind === 'pinned') {
    return (
      <h3 className={styles.title}>
        <Pin aria-hidden="true" />
        Закреплённые
      </h3>
    );
  }
  // People who can't manage channels see the channels outside categories without a heading.
  if (kind === 'uncategorized') return canManage && <h3 className={styles.title}>Без категории</h3>;
  // For a collapsed category with unread counts of 3 and 2 the badge says 5, and is muted only if
  // both channels are muted.
  const unread = group.channels.filter(({ unreadCount }) => unreadCount > 0);
  const Chevron = isCollapsed ? ChevronRight : ChevronDown;
  // Without the right to manage, the header takes the key of the empty space, for which
  // ChannelList then gives no menu items.
  return (
    <div
      className={styles.header}
      data-section-header=""
      data-menu-key={canManage ? `category:${id}` : 'space'}
    >
      <h3>
        <button
          type="button"
          data-stop={id}
          data-category-id={id}
          aria-expanded={!isCollapsed}
          aria-label={`${isCollapsed ? 'Развернуть' : 'Свернуть'} категорию «${name}»`}
          onClick={() => communities.toggleCategoryCollapsed(community.id, id)}
        >
          <Chevron aria-hidden="true" />
          <bdi>{name}</bdi>
        </button>
      </h3>
      {isCollapsed && (
        <UnreadCountBadge
          count={unread.reduce((sum, { unreadCount }) => sum + unreadCount, 0)}
          muted={unread.every(({ id: channelId }) => mutedIds.has(channelId))}
        />
      )}
      {canManage && (
        <>
          <Button
            look="icon"
            small
            className={styles.more ?? ''}
            aria-label={`Действия категории ${name}`}
            onClick={(event) => openContextMenuFrom(event, event.currentTarget)}
          >
            <Ellipsis aria-hidden="true" />
          </Button>
          <Tooltip text="Создать канал">
            <Button
              look="icon"
              small
              aria-label={`Создать канал в категории ${name}`}
              onClick={() => openDialog({ kind: 'new-channel', type: 'text', categoryId: id })}
            >
              <Plus aria-hidden="true" />
            </Button>
          </Tooltip>
        </>
      )}
    </div>
  );
}

interface ListDragProps {
  community: Community;
  list: React.RefObject<HTMLDivElement | null>;
  canManage: boolean;
  canReorder: boolean;
  moving: Moving;
  setMoving: (moving: Moving) => void;
}

/**
 * Ties a ListDrag to the list's element and returns the refs of the line and the preview; all
 * three must be mounted, or no drag is set up.
 */
function useListDrag(props: ListDragProps) {
  const communities = useCommunities();
  const line = useRef<HTMLDivElement>(null);
  const preview = useRef<HTMLDivElement>(null);
  const current = useRef(props);
  // Without dependencies, so it runs after each render. The drag below lives through many renders
  // and would otherwise see the props of the first.
  useEffect(() => {
    current.current = props;
  });
  const { list } = props;
  const communityId = props.community.id;
  useEffect(() => {
    if (!list.current || !line.current || !preview.current) return;
    // Asked from the store on each call, as pins can change while the drag object stays.
    const pinnedIds = () => communities.state.getState().pinnedChannelIds[communityId] ?? NOTHING;
    const drag = new ListDrag(list.current, line.current, preview.current, {
      draggedAt(element) {
        const { canManage, canReorder, community, moving } = current.current;
        // Checked before the busy state, so people can be dragged while structureBusy is set; in
        // the mode for channels they stay put.
        const person = element.closest<HTMLElement>('[data-movable-person]');
        if (person) {
          const { movablePerson: id = '' } = person.dataset;
          return moving === 'channels' ? null : { dragged: { kind: 'person', id }, name: person.title };
        }
        if (moving === 'people' || communities.state.getState().structureBusy) return null;
        // Category buttons carry data-category-id besides data-stop, so they are recognised first;
        // for a channel data-stop holds the channel's id.
        const row = element.closest<HTMLElement>('[data-stop]')?.dataset ?? {};
        const category = community.categories.find(({ id }) => id === row['categoryId']);
        if (category) {
          return canManage ? { dragged: { kind: 'category', id: category.id }, name: category.name } : null;
        }
        const channel = community.channels.find(({ id }) => id === row['stop']);
        if (!channel) return null;
        // Pins can be reordered without the right to manage; a channel that isn't pinned needs
        // canReorder.
        const isPinned = pinnedIds().includes(channel.id);
        if (!isPinned && !canReorder) return null;
        return { dragged: { kind: isPinned ? 'pinned' : 'channel', id: channel.id }, name: channel.name };
      },
      takesTouch: () => current.current.moving !== null,
      structure: () => current.current.community,
      pinnedIds,
      destinationIds: (userId) => communities.voice.destinationsOf(userId).map(({ id }) => id),
      // Destinations are requested when the drag begins, and destinationIds reads whatever
      // destinationsOf gives at the time it is called.
      onBegin({ kind, id }) {
        if (kind === 'person') void communities.voice.loadDestinations(id);
      },
      onDrop({ id }, drop) {
        if (drop.kind === 'person') void communities.voice.move(id, drop.channelId);
        else if (drop.kind === 'channel') void communities.moveChannel(communityId, id, drop.place);
        else if (drop.kind === 'pinned') void communities.movePinned(communityId, id, drop.targetId);
        else void communities.moveCategory(communityId, id, drop.neighbourId, drop.placement);
      },
      leaveTouch: () => current.current.setMoving(null),
    });
    // The result of start goes back to React as the cleanup, run when the community changes or the
    // list unmounts.
    return drag.start();
  }, [communities, communityId, list]);
  return { line, preview };
}
