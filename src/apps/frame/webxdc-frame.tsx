import { useEffect, useRef, useState } from 'react';
import type { AppEncryption } from '#src/chat/timeline/room/apps-context.ts';
import { useBlossomServers } from '#src/core/media/use-media-policy.ts';
import { useMediaSources } from '#src/core/media/use-source-fallback.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { fetchFile } from '#src/media/files/fetch-file.ts';
import { Alert } from '#src/shell/ui/status/alert.tsx';
import { findAppFile } from './archive/find-app-file.ts';
import { type AppFiles, unpackArchive } from './archive/unpack-archive.ts';
import { bridgeScript } from './bridge-script.ts';
import { SandboxFrame } from './sandbox-frame.tsx';
import { updatesLeft } from './update-allowance.ts';
import type { WebxdcApi } from './webxdc-api.ts';
import { createWebxdcCalls } from './webxdc-calls.ts';

const MESSAGES = messageDescriptorMap({
  blocked: {
    id: 'webxdcApp.blocked',
    defaultMessage:
      'This browser lets no mini-app start here, since it blocks the storage of other sites. Allow it for this page, or use another browser.',
  },
  flooded: {
    id: 'webxdcApp.flooded',
    defaultMessage: 'This app was stopped, since it kept the page from doing anything else.',
  },
});

/** Apps can only load files from their own archive. */
const POLICY =
  "default-src 'self' 'unsafe-inline' 'unsafe-eval' 'wasm-unsafe-eval' data: blob:; base-uri 'self'; form-action 'self'";

const MAX_ARCHIVE_BYTES = 500 * 2 ** 20;

export interface WebxdcFrameProps {
  /** The id of the app's origin. It must not change, because a frame always belongs to the same app. */
  readonly id: string;
  /** The address of the archive. */
  readonly xdc: string;
  readonly encryption: AppEncryption | undefined;
  readonly webxdc: WebxdcApi;
  readonly title: string;
}

interface Prepared {
  readonly files: AppFiles;
  readonly bridge: () => string;
}

/** A mini-app with its files, which are kept in this page's memory. */
export function WebxdcFrame({ id, xdc, encryption, webxdc, title }: WebxdcFrameProps) {
  const { formatMessage } = useAppIntl();
  const { sources } = useMediaSources(xdc);
  const servers = useBlossomServers();
  const [fault, setFault] = useState<keyof typeof MESSAGES>();
  const [calls] = useState(() => createWebxdcCalls(id));
  const prepared = useRef<Prepared>(undefined);
  const preparing = useRef<Promise<void>>(undefined);
  const life = useRef<AbortController>(undefined);
  useEffect(() => {
    const controller = new AbortController();
    life.current = controller;
    return () => {
      controller.abort();
      calls.end();
    };
  }, [calls]);

  const prepare = async (): Promise<void> => {
    try {
      const sealed = encryption && { algorithm: 'aes-gcm', ...encryption };
      const limits = { maxBytes: MAX_ARCHIVE_BYTES, signal: life.current?.signal };
      const archive = await fetchFile({ sources, servers, encryption: sealed }, limits);
      prepared.current = { files: await unpackArchive(archive), bridge: () => bridgeScript(webxdc, updatesLeft(id)) };
    } catch (error) {
      console.error('[Webxdc] Failed to initialise:', error);
      // The next page that the frame loads tries again.
      preparing.current = undefined;
      return;
    }
    await webxdc.realtimeReady().catch(() => {}); // Without real-time data, apps use updates.
  };

  const stop = (reason: keyof typeof MESSAGES) => {
    calls.end();
    setFault(reason);
  };

  if (fault) return <Alert className="m-4">{formatMessage(MESSAGES[fault])}</Alert>;
  return (
    <SandboxFrame
      id={id}
      title={title}
      csp={POLICY}
      resolveFile={(path) => findAppFile(path, prepared.current?.files, prepared.current?.bridge() ?? '')}
      onRpc={(method, params, post) => calls.run(webxdc, method, params, post)}
      onReady={() => (preparing.current ??= prepare())}
      onBlocked={() => stop('blocked')}
      onFlood={() => stop('flooded')}
    />
  );
}
