'use no memo';

import { Suspense, type ReactElement } from 'react';
import { cn } from '#src/shell/ui/cn.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import type { DisplayIdentity } from '../types.ts';
import type { MeshActions } from './mesh-profile-preview.tsx';
import type { AuthorLineProps } from './message-author.tsx';
import { AUTHOR_LINE, AVATAR } from './name-look.ts';
import { PeerAvatar, PeerName } from './peer-identity.tsx';

const MeshProfilePreview = lazyPart(
  'page',
  async () => (await import('./mesh-profile-preview.tsx')).MeshProfilePreview,
);

interface MessagePeerProps extends AuthorLineProps {
  readonly identity: DisplayIdentity;
  readonly mesh: MeshActions | undefined;
}

/** The counterpart of `MessageAuthor` for people without a profile. */
export function MessagePeer({ id, identity, mesh, badges, children }: MessagePeerProps) {
  const name = <PeerName identity={identity} className="min-w-0 truncate" />;
  const opensCard = (button: ReactElement) =>
    mesh && (
      <Suspense fallback={button}>
        <MeshProfilePreview {...mesh} identity={identity}>
          {button}
        </MeshProfilePreview>
      </Suspense>
    );
  return (
    <>
      {opensCard(
        <button type="button" tabIndex={-1} aria-hidden className={cn('rounded-full', AVATAR)}>
          <PeerAvatar identity={identity} className="size-9" />
        </button>,
      ) ?? <PeerAvatar identity={identity} className={AVATAR} />}
      <div id={id} className={AUTHOR_LINE}>
        {opensCard(
          <button type="button" className="flex min-w-0 text-start hover:underline">
            {name}
          </button>,
        ) ?? name}
        {badges}
        {children}
      </div>
    </>
  );
}
