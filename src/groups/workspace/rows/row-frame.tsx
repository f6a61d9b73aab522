import type { ReactNode } from 'react';
import { formatDateTime, toIsoTimestamp } from '#src/core/time-format.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { ShortAge } from '#src/chat/timeline/message/row/short-age.tsx';

export interface SystemRowFrameProps {
  /** Defaults to a dot. */
  readonly icon?: ReactNode;
  /** Unix seconds. */
  readonly createdAt: number;
  readonly children: ReactNode;
}

/** A line about something that has happened. */
export const SystemRowFrame = ({ children, createdAt, icon }: SystemRowFrameProps) => (
  <p className="flex items-start gap-3 py-1 ps-4 pe-6 text-sm text-muted-foreground swipes:px-3">
    <span aria-hidden className="flex h-4.5 w-9 flex-none items-center justify-center [&>.lucide]:size-4">
      {icon ?? <span className="size-1.5 rounded-full bg-current" />}
    </span>
    <span className="min-w-0 wrap-anywhere">
      {children} <RowAge since={createdAt} />
    </span>
  </p>
);

export interface AuthoredRowFrameProps {
  readonly icon: ReactNode;
  /** Shown after the icon. */
  readonly title: ReactNode;
  readonly children?: ReactNode;
}

/** Something that a user or bot has posted in the channel, laid out like a message. */
export const AuthoredRowFrame = ({ children, icon, title }: AuthoredRowFrameProps) => (
  <div className="mt-3 grid grid-cols-[2.25rem_minmax(0,1fr)] gap-x-3 py-0.5 ps-4 pe-6 text-base swipes:px-3">
    <span
      aria-hidden
      className="cut-sm flex size-9 items-center justify-center bg-wash-2 text-muted-foreground [&>.lucide]:size-4.5"
    >
      {icon}
    </span>
    <div className="grid min-w-0 content-start gap-1">
      {title}
      {children}
    </div>
  </div>
);

export const RowAge = ({ since }: { readonly since: number }) => (
  <time
    dateTime={toIsoTimestamp(since)}
    data-tip={formatDateTime(since)}
    className="num ms-0.5 text-xs whitespace-nowrap text-muted-foreground"
  >
    <ShortAge since={since} />
  </time>
);

/** The name of a user in a row. */
export const NamedPerson = ({ pubkey }: { readonly pubkey: string | undefined }) =>
  pubkey && (
    <bdi className="font-medium text-foreground">
      <UserName pubkey={pubkey} />
    </bdi>
  );
