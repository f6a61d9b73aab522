import { X, type LucideIcon } from 'lucide-react';
import type { MouseEvent, ReactNode } from 'react';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { PersonAvatar } from '../../timeline/message/person-avatar.tsx';

export interface PreviewBarProps {
  readonly icon: LucideIcon;
  readonly children: ReactNode;
  /** Opens what the bar refers to. */
  readonly onOpen?: (() => void) | undefined;
  readonly removeLabel: string;
  readonly onRemove?: (() => void) | undefined;
}

/** One line above the text box about something that the message refers to. */
export function PreviewBar({ children, icon: Icon, onOpen, onRemove, removeLabel }: PreviewBarProps) {
  const classes = 'flex min-h-8 min-w-0 flex-1 items-center gap-1.5 text-start touch:min-h-11';
  const content = (
    <>
      <Icon aria-hidden className="size-4 flex-none" />
      {children}
    </>
  );
  return (
    <div className="flex animate-enter items-center gap-1 ps-2 text-sm text-muted-foreground">
      {onOpen ? (
        <button type="button" onMouseDown={keepFocus} onClick={onOpen} className={classes}>
          {content}
        </button>
      ) : (
        <div className={classes}>{content}</div>
      )}
      {onRemove && (
        <IconButton label={removeLabel} onMouseDown={keepFocus} onClick={onRemove}>
          <X className="size-4" />
        </IconButton>
      )}
    </div>
  );
}

/** Leaves the focus in the text box. */
const keepFocus = (press: MouseEvent) => press.preventDefault();

/** The author of the previewed message. */
export const PreviewAuthor = ({ pubkey }: { readonly pubkey: string }) => (
  <>
    <PersonAvatar pubkey={pubkey} className="size-5" />
    <span className="max-w-[45%] flex-none truncate font-semibold text-primary">
      <UserName pubkey={pubkey} />
    </span>
  </>
);
