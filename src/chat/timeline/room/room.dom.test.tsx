import { act, type ReactNode } from 'react';
import { createRoot, type Root } from 'react-dom/client';
import { afterEach, expect, test } from 'vitest';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { ChatScopeContext, useChatScope, type ChatScope } from './chat-scope.ts';
import { RoomMain } from './room-main.tsx';
import { AppStageContext } from './stage-contexts.ts';
import { StageSlots } from './stage-slots.tsx';
import { unseenKeys } from './unseen-keys.ts';

let root: Root | undefined;
afterEach(() => act(() => root?.unmount()));

function stage(): (element: ReactNode) => void {
  root = createRoot(document.createElement('div'));
  return (element) => act(() => root?.render(element));
}

const community = {} as Community;
const channel = { idHex: 'c1' as ChannelId } as CommunityChannel;
const reveal = { underlay: null, open: false, onReveal: () => {}, onClose: () => {} };

test('RoomMain keeps its scope until the channel or its keys change', () => {
  const draw = stage();
  const seen: (ChatScope | undefined)[] = [];
  const Listener = () => {
    const scope = useChatScope();
    if (seen.at(-1) !== scope) seen.push(scope);
    return null;
  };
  const visit = (scope: ChatScope | undefined) => {
    draw(
      <RoomMain reveal={reveal} scope={scope}>
        <Listener />
      </RoomMain>,
    );
    return seen.length;
  };
  expect(visit({ kind: 'tavrine', community, channel })).toBe(1);
  expect(visit({ kind: 'tavrine', community, channel })).toBe(1);
  expect(visit({ kind: 'tavrine', community, channel: { ...channel } })).toBe(2);
  expect(visit({ kind: 'dm', conversation: 'ana' })).toBe(3);
  expect(visit(undefined)).toBe(4);
});

test('a running app has a slot only while its own room is open', () => {
  const draw = stage();
  const places = new Set<Element>();
  const registerAppStageSlot = (place: Element) => {
    places.add(place);
    return () => void places.delete(place);
  };
  const running = { scope: { kind: 'tavrine', community, channel } as const, registerAppStageSlot };
  const visit = (scope: ChatScope) => {
    draw(
      <AppStageContext value={running}>
        <ChatScopeContext value={scope}>
          <StageSlots />
        </ChatScopeContext>
      </AppStageContext>,
    );
    return places.size;
  };
  const rekeyed = { kind: 'tavrine', community: {} as Community, channel: { ...channel } } as const;
  expect(visit({ kind: 'dm', conversation: 'ana' })).toBe(0);
  expect(visit(rekeyed)).toBe(1);
  expect(visit({ kind: 'dm', conversation: 'ana' })).toBe(0);
});

test('unseenKeys returns each missing key once, in order', () =>
  expect(unseenKeys(['b', 'a', 'b', '', 'c', undefined], new Set('c'), (key) => key)).toEqual(['a', 'b']));
