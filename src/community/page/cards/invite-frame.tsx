// The layout of invites in messages.
import { TriangleAlert } from 'lucide-react';
import type { MouseEvent, ReactNode } from 'react';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';

export interface InviteFrameProps {
  readonly label: string;
  readonly avatar: ReactNode;
  readonly name: string;
  /** Shown below the name. */
  readonly about: ReactNode;
  /** The buttons. */
  readonly children: ReactNode;
}

export const InviteFrame = ({ about, children, avatar, label, name }: InviteFrameProps) => (
  <Frame>
    <div className="text-sm text-muted-foreground">{label}</div>
    <div className="flex flex-wrap items-center gap-3">
      {avatar}
      <div className="min-w-0 flex-[1_1_5rem]">
        <bdi className="block truncate font-semibold">{name}</bdi>
        <div className="flex items-center gap-1 text-sm text-muted-foreground">{about}</div>
      </div>
      {children}
    </div>
  </Frame>
);

export const InviteSkeleton = () => (
  <Frame>
    <Skeleton className="h-3 w-52" />
    <div className="flex items-center gap-3">
      <Skeleton className="size-11 rounded-md" />
      <div className="grid flex-1 gap-2">
        <Skeleton className="h-3.5 w-32" />
        <Skeleton className="h-3 w-24" />
      </div>
      <Skeleton className="h-8 w-16 rounded-md" />
    </div>
  </Frame>
);

export const InviteNotice = ({ children }: { readonly children: ReactNode }) => (
  <div className="my-1 flex max-w-md items-start gap-2 rounded-lg border border-line bg-wash px-3 py-2.5 text-ui whitespace-normal text-muted-foreground">
    <TriangleAlert aria-hidden className="mt-0.5 size-4 flex-none" />
    <span className="min-w-0 wrap-anywhere">{children}</span>
  </div>
);

/** Keeps clicks inside the invite from reaching the message around it. */
const Frame = ({ children }: { readonly children: ReactNode }) => (
  // eslint-disable-next-line jsx-a11y/no-static-element-interactions, jsx-a11y/click-events-have-key-events -- it only keeps clicks to itself
  <div
    className="my-1 grid min-h-26 max-w-md grid-cols-1 content-center gap-2.5 rounded-lg border border-line bg-card px-3 py-2.5 text-ui whitespace-normal"
    onClick={keepInside}
  >
    {children}
  </div>
);

const keepInside = (event: MouseEvent): void => event.stopPropagation();
