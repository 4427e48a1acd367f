/*
 * Draws the conversation as a virtualized list and keeps what the user has folded. Messages become
 * rows, the queue is put behind them, and both become items. Each item gets a `control` through
 * which it reads or changes a fold, or asks to follow the end. One `EndFollower` per mounted list
 * watches the scrolling element and its column, and scrolls when their size changes.
 */
import { useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { Virtualizer } from 'virtua';
import { useAIChat, useChatState } from '#ai/chat/use-ai-chat.ts';
import { reportError } from '#core/errors/report-error.ts';
import { AIChatEmptyConversation } from './ai-chat-empty-conversation.tsx';
import styles from './ai-chat-message-list.module.css';
import { ChatFooter } from './chat-footer.tsx';
import { ChatItemView } from './chat-item-view.tsx';
import { type ChatItem, chatItems, type Folds } from './chat-items.ts';
import { buildAIChatRows } from './chat-rows.ts';
import { EndFollower } from './end-follower.ts';

export interface ListControl {
  fold: (id: string, isOpen: boolean) => void;
  isOpen: (id: string) => boolean;
  /** The user goes on with the newest message. */
  follow: () => void;
}

/** In pixels. */
const usualHeight = 120;
/**
 * Distance from the top under which earlier messages are asked for, so they can arrive before the
 * user reaches the first one.
 */
const loadEarlierFrom = 3000;

/** The conversation, which keeps its end in sight while it grows. */
export function AIChatMessageList() {
  const [follower] = useState(() => new EndFollower());
  const scroller = useRef<HTMLDivElement>(null);
  const column = useRef<HTMLDivElement>(null);
  const { items, control } = useItems(follower);
  const chat = useAIChat();
  const earlier = useChatState((state) => state.earlier);
  const earlierBefore = useRef(earlier);
  // During the render the ref still holds the value of the last commit, because the layout effect
  // below writes it afterwards. When `earlier` drops from 40 to 20, this is true, and the
  // virtualizer shifts for what was added above.
  const isGrowingAtStart = earlier < earlierBefore.current;
  useLayoutEffect(() => {
    earlierBefore.current = earlier;
  }, [earlier]);
  const followRequest = useChatState(({ followLatestRequest }) => followLatestRequest);

  useLayoutEffect(() => {
    const [frame, content] = [scroller.current, column.current];
    return frame && content ? follower.attach(frame, content) : undefined;
  }, [follower]);
  useEffect(() => {
    // Zero asks for nothing. Any other change of the number runs this again, so a repeated request
    // is followed, too.
    if (followRequest > 0) follower.follow();
  }, [follower, followRequest]);

  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: who has no finger scrolls it with the keys.
    <div ref={scroller} className={styles.scroller} role="log" aria-live="off" tabIndex={0}>
      <div ref={column} className={styles.column}>
        {items.length === 0 && <AIChatEmptyConversation />}
        <Virtualizer
          scrollRef={scroller}
          data={items}
          itemSize={usualHeight}
          // What the user reads stays where it is.
          shift={isGrowingAtStart}
          onScroll={(offset) => {
            if (earlier > 0 && offset < loadEarlierFrom) void chat.loadEarlier().catch(reportError);
          }}
        >
          {(item: ChatItem) => <ChatItemView key={item.id} item={item} control={control} />}
        </Virtualizer>
        <ChatFooter />
      </div>
    </div>
  );
}

function useItems(follower: EndFollower): { items: ChatItem[]; control: ListControl } {
  const [folds, setFolds] = useState<Folds>(new Map());
  const messages = useChatState((state) => state.messages);
  const queue = useChatState((state) => state.queue);
  const busy = useChatState((state) => state.busy);
  const level = useChatState(({ settings }) => settings?.displayLevel ?? 'standard');

  const items = useMemo(
    () => chatItems([...buildAIChatRows(messages, level, busy), ...queue], folds),
    [messages, queue, busy, level, folds],
  );
  const fold = useCallback(
    (id: string, isOpen: boolean) => setFolds((before) => new Map(before).set(id, isOpen)),
    [],
  );
  // A changed fold makes a new `control`, which gets the memoized items drawn again. Without an
  // entry `isOpen` says false, also for a failed turn that `chatItems` opens by default, so a turn
  // has to go by its item's own `isOpen`.
  const control = useMemo(
    () => ({ fold, isOpen: (id: string) => folds.get(id) ?? false, follow: follower.follow }),
    [fold, folds, follower],
  );
  return { items, control };
}
