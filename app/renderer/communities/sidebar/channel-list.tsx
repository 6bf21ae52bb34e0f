import type { Community } from '@nadri/api-client';
import { ChevronDown, ChevronRight, Ellipsis, Pin, Plus } from 'lucide-react';
import { type KeyboardEvent, useEffect, useMemo, useRef, useState } from 'react';
import { usePageActions } from '../../core/page-actions';
import { Button } from '../../ui/button';
import { ListMenu } from '../../ui/list-menu';
import { openContextMenuFrom } from '../../ui/open-context-menu';
import { Tooltip } from '../../ui/tooltip';
import { type ChannelGroup, groupChannels } from '../channel-order';
import { useCommunities, useCommunitiesState } from '../communities-context';
import { useOpenDialog } from '../community-dialog';
import styles from './channel-list.module.css';
import { ChannelListMenu } from './channel-list-menu';
import { ChannelRow } from './channel-row';
import { ListDrag } from './list-drag';

const NOTHING: readonly string[] = [];
const NO_IDS: ReadonlySet<string> = new Set();
const MENU_KEY = 'menuKey';

/** The open community's channels in their sections. */
export function ChannelList({ community, query }: { community: Community; query: string }) {
  const { openChannel } = usePageActions();
  const { id: communityId } = community;
  const pinnedIds = useCommunitiesState((state) => state.pinnedChannelIds[communityId]) ?? NOTHING;
  const collapsedIds = useCommunitiesState((state) => state.collapsedCategoryIds[communityId]) ?? NO_IDS;
  const mutedIds = useCommunitiesState((state) => state.mutes[communityId]?.channelIds) ?? NO_IDS;
  const selectedId = useCommunitiesState((state) => state.selectedChannelIds[communityId]);
  const groups = useMemo(() => groupChannels(community, pinnedIds, query), [community, pinnedIds, query]);
  const [focusedKey, setFocusedKey] = useState<string | null>(null);
  const [isReordering, setReordering] = useState(false);
  const list = useRef<HTMLDivElement>(null);
  const canManage = community.currentMember.effectivePermissions.includes('MANAGE_CHANNELS');
  const canReorder =
    canManage &&
    community.channels.every(({ effectivePermissions }) => effectivePermissions.includes('MANAGE_CHANNELS'));
  const marks = useListDrag({ community, list, canManage, canReorder, isReordering, setReordering });

  const isSearching = query.trim() !== '';
  const isOpen = (group: ChannelGroup) => isSearching || !collapsedIds.has(group.id);
  const keys = groups.filter(isOpen).flatMap(({ channels }) => channels.map(({ id }) => id));
  const tabbableId = [focusedKey, selectedId].find((id) => id && keys.includes(id)) ?? keys[0];

  function moveFocus(event: KeyboardEvent) {
    const stops = Array.from(list.current?.querySelectorAll<HTMLElement>('[data-stop]') ?? []);
    const at = stops.indexOf(event.target as HTMLElement);
    const steps: Record<string, number> = {
      ArrowDown: at + 1,
      ArrowUp: at - 1,
      Home: 0,
      End: stops.length - 1,
    };
    const next = stops[steps[event.key] ?? -1];
    if (at < 0 || !next) return;
    event.preventDefault();
    next.focus();
  }

  return (
    <>
      <ListMenu
        keyOf={(target) =>
          isReordering ? null : (target.closest<HTMLElement>('[data-menu-key]')?.dataset[MENU_KEY] ?? 'space')
        }
        items={(key) =>
          (key !== 'space' || canManage) && (
            <ChannelListMenu
              menuKey={key}
              community={community}
              groups={groups}
              onReorder={canReorder ? () => setReordering(true) : null}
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
          data-reordering={isReordering || undefined}
          onKeyDown={moveFocus}
          onFocus={(event) => setFocusedKey(event.target.dataset['stop'] ?? null)}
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
                canManage={canManage}
              />
              {isOpen(group) && group.channels.length > 0 && (
                <ul>
                  {group.channels.map((channel) => (
                    <ChannelRow
                      key={channel.id}
                      channel={channel}
                      menuKey={`channel:${channel.id}`}
                      isActive={channel.id === selectedId}
                      isMuted={mutedIds.has(channel.id)}
                      isMovable={isReordering && group.kind !== 'pinned'}
                      tabbable={channel.id === tabbableId}
                      onOpen={openChannel}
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
      {isReordering && (
        <output className={styles.hint}>
          Удерживайте канал и перетащите его
          <Button small onClick={() => setReordering(false)}>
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
  canManage: boolean;
}

function SectionHeader({ community, group, isCollapsed, canManage }: SectionHeaderProps) {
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
  if (kind === 'uncategorized') return canManage && <h3 className={styles.title}>Без категории</h3>;
  const Chevron = isCollapsed ? ChevronRight : ChevronDown;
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
  isReordering: boolean;
  setReordering: (isReordering: boolean) => void;
}

function useListDrag(props: ListDragProps) {
  const communities = useCommunities();
  const line = useRef<HTMLDivElement>(null);
  const preview = useRef<HTMLDivElement>(null);
  const current = useRef(props);
  useEffect(() => {
    current.current = props;
  });
  const { list } = props;
  const communityId = props.community.id;
  useEffect(() => {
    if (!list.current || !line.current || !preview.current) return;
    const pinnedIds = () => communities.state.getState().pinnedChannelIds[communityId] ?? NOTHING;
    const drag = new ListDrag(list.current, line.current, preview.current, {
      draggedAt(element) {
        const { canManage, canReorder, community, isReordering } = current.current;
        if (communities.state.getState().structureBusy) return null;
        const row = element.closest<HTMLElement>('[data-stop]')?.dataset ?? {};
        const category = community.categories.find(({ id }) => id === row['categoryId']);
        if (category) {
          return canManage && !isReordering
            ? { dragged: { kind: 'category', id: category.id }, name: category.name }
            : null;
        }
        const channel = community.channels.find(({ id }) => id === row['stop']);
        if (!channel) return null;
        const isPinned = pinnedIds().includes(channel.id);
        if (!isPinned && !canReorder) return null;
        return { dragged: { kind: isPinned ? 'pinned' : 'channel', id: channel.id }, name: channel.name };
      },
      takesTouch: () => current.current.isReordering,
      structure: () => current.current.community,
      pinnedIds,
      onDrop({ id }, drop) {
        if (drop.kind === 'channel') void communities.moveChannel(communityId, id, drop.place);
        else if (drop.kind === 'pinned') void communities.movePinned(communityId, id, drop.targetId);
        else void communities.moveCategory(communityId, id, drop.neighbourId, drop.placement);
      },
      onTouchEnd: () => current.current.setReordering(false),
    });
    return drag.start();
  }, [communities, communityId, list]);
  return { line, preview };
}
