import { useContext, useEffect, useState } from 'react';
import type { AppEncryption } from '#src/chat/timeline/room/apps-context.ts';
import { type ChatScope, chatScopeKey } from '#src/chat/timeline/room/chat-scope.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { MiniAppSync } from '../types.ts';
import { appOriginId, sandboxSeed } from './app-origin.ts';
import { noteAppOrigin } from './app-origins.ts';
import { useWebxdcApi } from './webxdc-api.ts';
import { WebxdcFrame, type WebxdcFrameProps } from './webxdc-frame.tsx';

const DEFAULT_NAME = { id: 'webxdcApp.defaultName', defaultMessage: 'Webxdc app' };

export interface WebxdcAppProps {
  readonly scope: ChatScope;
  readonly sync: MiniAppSync;
  /** The URL of the app's archive. */
  readonly url: string;
  readonly sessionId: string;
  readonly name?: string | undefined;
  readonly encryption?: AppEncryption | undefined;
}

export function WebxdcApp({ scope, sync, url, sessionId, name, encryption }: WebxdcAppProps) {
  const { formatMessage } = useAppIntl();
  const { user } = useContext(CurrentUserContext);
  const [seed] = useState(sandboxSeed);
  const id = appOriginId(seed, { scopeKey: chatScopeKey(scope), sessionId, url, encryption, pubkey: user?.pubkey });
  useEffect(() => noteAppOrigin(id, user?.pubkey), [id, user?.pubkey]);
  const title = name || formatMessage(DEFAULT_NAME);
  return (
    <div className="h-[min(70vh,600px,var(--app-room,100vh))] w-full bg-white">
      <ConnectedFrame
        key={`${id} ${sync.withdrawals}`}
        id={id}
        xdc={url}
        encryption={encryption}
        title={title}
        sync={sync}
      />
    </div>
  );
}

/** Must be mounted again for another app, because the session's state belongs to one app, and to start an app again. */
function ConnectedFrame({ sync, ...frame }: Omit<WebxdcFrameProps, 'webxdc'> & { readonly sync: MiniAppSync }) {
  return <WebxdcFrame {...frame} webxdc={useWebxdcApi(sync, frame.id)} />;
}
