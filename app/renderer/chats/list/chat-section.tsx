import type { Chat } from '@nadri/api-client';
import { type ReactElement, useLayoutEffect, useRef, useState } from 'react';
import { Virtualizer } from 'virtua';

interface ChatSectionProps {
  label: string;
  chats: readonly Chat[];
  /** Chats whose entries stay in the page when they are scrolled out of sight. */
  keptIds: readonly (string | null | undefined)[];
  children: (chat: Chat, index: number) => ReactElement;
}

const ENTRY_HEIGHT = 62;

/** A list of any length inside the element that scrolls: only the entries in view exist. */
export function ChatSection({ label, chats, keptIds, children }: ChatSectionProps) {
  const list = useRef<HTMLDivElement>(null);
  const scroller = useRef<HTMLElement>(null);
  const [start, setStart] = useState(0);
  // What is above changes its height together with the chats.
  useLayoutEffect(() => {
    scroller.current = list.current!.parentElement;
    setStart(list.current!.offsetTop);
  });
  // The keys lead to the ends and to the neighbours, which have to be there to take the focus.
  const kept = chats.flatMap(({ id }, index) => (keptIds.includes(id) ? [index - 1, index, index + 1] : []));
  const keepMounted = [0, ...kept, chats.length - 1].filter((index) => index >= 0);
  return (
    // biome-ignore lint/a11y/useSemanticElements: the virtual list has its own elements around the entries
    <div ref={list} role="list" aria-label={label}>
      <Virtualizer
        data={chats}
        itemSize={ENTRY_HEIGHT}
        scrollRef={scroller}
        startMargin={start}
        keepMounted={keepMounted}
      >
        {children}
      </Virtualizer>
    </div>
  );
}
