import { Music } from 'lucide-react';
import { useContext } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { isStatusExpired, type UserStatus } from '#src/core/profiles/user-status.ts';
import { useUserStatus } from '#src/core/profiles/use-user-status.ts';
import { EmojiTextContext } from './people-context.ts';

/** A person's general status and the music they are listening to. */
export function PersonStatus({ pubkey }: { readonly pubkey: Pubkey }) {
  const general = useUserStatus(pubkey).data?.status;
  const music = useUserStatus(pubkey, 'music').data?.status;
  return (
    <>
      {general && (
        <p className="truncate text-sm">
          <StatusText status={general} />
        </p>
      )}
      {music && !isStatusExpired(music) && (
        <p className="flex items-center gap-1.5 text-sm text-muted-foreground">
          <Music aria-hidden className="size-3.5 shrink-0" />
          <span className="truncate">
            <StatusText status={music} />
          </span>
        </p>
      )}
    </>
  );
}

function StatusText({ status: { content, event, link } }: { readonly status: UserStatus }) {
  const drawEmojiText = useContext(EmojiTextContext);
  const text = drawEmojiText({ text: content, tags: event.tags, pubkey: event.pubkey });
  if (!link) return <span title={content}>{text}</span>;
  return (
    <a href={link} title={content} target="_blank" rel="noopener noreferrer" className="underline underline-offset-3">
      {text}
    </a>
  );
}
