import { type CSSProperties, memo, useState } from 'react';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { useCallFeatures } from '../../context.ts';
import type { VoiceReaction } from '../../types.ts';
import { reactionSpawnPoint, type SpawnPoint } from './reaction-spawn-point.ts';
import './rising-reaction.css';

/** Reactions that participants send rise over the stage. The parent element must be `relative`. */
export function ReactionsOverlay() {
  const { reactions } = useCallFeatures();
  const [layer, setLayer] = useState<HTMLElement | null>(null);
  if (reactions.length === 0) return null;
  return (
    <div ref={setLayer} aria-hidden className="pointer-events-none absolute inset-0 z-10 overflow-hidden">
      {layer && reactions.map((reaction) => <RisingReaction key={reaction.nonce} reaction={reaction} layer={layer} />)}
    </div>
  );
}

interface RisingReactionProps {
  readonly reaction: VoiceReaction;
  readonly layer: HTMLElement;
}

const RisingReaction = memo(function RisingReaction({ reaction, layer }: RisingReactionProps) {
  // The path stays the same when the stage changes its size.
  const [{ x, y, rise }] = useState<SpawnPoint>(() =>
    reactionSpawnPoint({ width: layer.clientWidth, height: layer.clientHeight }, reaction.nonce),
  );
  return (
    <div
      className="rising-reaction absolute flex -translate-x-1/2 -translate-y-full items-center gap-1.5 whitespace-nowrap"
      style={{ left: x, top: y, '--rise': `${-rise}px` } as CSSProperties}
    >
      <span className="text-4xl leading-none">{reaction.emoji}</span>
      <span className="flex max-w-56 min-w-0 items-center gap-1 rounded-full bg-black/60 py-0.5 ps-0.5 pe-2 text-xs text-white">
        <PersonAvatar pubkey={reaction.author} className="size-4!" />
        <span className="truncate">
          <UserName pubkey={reaction.author} />
        </span>
      </span>
    </div>
  );
});
