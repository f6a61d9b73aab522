import { Timer } from 'lucide-react';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import type { TimerEntry } from '../timeline/fold/types.ts';
import { communityTimerNoticeText } from '../timeline/fold/disappearing/timer-notices.ts';

export interface DisappearingTimerNoticeProps extends Pick<TimerEntry, 'author' | 'seconds'> {
  /** Who reads it. */
  readonly self: string | undefined;
  readonly textOf?: (seconds: number, byMe: boolean, name: string) => string;
}

/** Says that somebody has changed how long messages stay. */
export function DisappearingTimerNotice(props: DisappearingTimerNoticeProps) {
  const { author, seconds, self, textOf = communityTimerNoticeText } = props;
  const name = useDisplayName(author, useAuthor(author).data?.metadata);
  return (
    <p role="status" className="flex items-center justify-center gap-1.5 px-4 py-2 text-xs text-muted-foreground">
      <Timer aria-hidden className="size-3.5 stroke-2" />
      {textOf(seconds, author === self, name)}
    </p>
  );
}
