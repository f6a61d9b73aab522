import { Timer } from 'lucide-react';
import { useContext } from 'react';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { timerNoticeText } from '../timeline/fold/disappearing/timer-notices.ts';

export interface DisappearingTimerNoticeProps {
  readonly author: string;
  /** 0 means off. */
  readonly seconds: number;
  /** For conversations with their own wording. */
  readonly textOf?: (seconds: number, byMe: boolean, name: string) => string;
}

/** Says that a person has changed the lifetime of messages. */
export function DisappearingTimerNotice({ author, seconds, textOf = timerNoticeText }: DisappearingTimerNoticeProps) {
  const self = useContext(CurrentUserContext).user?.pubkey;
  const name = useDisplayName(author, useAuthor(author).data?.metadata);
  return (
    <p role="status" className="flex items-center justify-center gap-1.5 px-4 py-2 text-xs text-muted-foreground">
      <Timer aria-hidden className="size-3.5 stroke-2" />
      {textOf(seconds, author === self, name)}
    </p>
  );
}
