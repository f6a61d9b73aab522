'use no memo';

import { useContext } from 'react';
import { ChannelNameContext } from './channel-name-context.ts';
import { CHIP_CLASS } from './self-link-chip.tsx';

interface HashtagProps {
  readonly tag: string;
  /** Including the "#". */
  readonly raw: string;
}

/** Opens the channel of the same name, if there is one. */
export function Hashtag({ tag, raw }: HashtagProps) {
  const open = useContext(ChannelNameContext)?.resolveChannelByName(tag);
  if (!open) return <span className="text-primary">{raw}</span>;
  return (
    <button type="button" className={`${CHIP_CLASS} hover:bg-primary/25`} onClick={open}>
      {raw}
    </button>
  );
}
