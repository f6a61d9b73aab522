import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { fetchFile, type StoredFile } from '../files/fetch-file.ts';
import { parseModel } from './parse-model.ts';
import { watchModel } from './watch-model.ts';

const MESSAGES = messageDescriptorMap({
  loading: { id: 'modelViewer.loading', defaultMessage: 'Loading model' },
  error: { id: 'modelViewer.error', defaultMessage: "This model couldn't be displayed." },
  model: { id: 'modelViewer.model', defaultMessage: '3D model' },
});

const MAX_BYTES = 200 * 2 ** 20;
/** Encryption adds this many bytes to a file. */
const TAG_BYTES = 16;

export interface ModelViewerProps {
  readonly file: StoredFile;
  /** The file extension of its format. */
  readonly format: string;
}

type Status = { readonly name: 'loading'; readonly progress?: number } | { readonly name: 'ready' | 'failed' };

/** A 3D model that can be turned by touch, mouse and arrow keys. It fills the element around it. */
export function ModelViewer({ file, format }: ModelViewerProps) {
  const { formatMessage } = useAppIntl();
  const container = useRef<HTMLDivElement>(null);
  const [status, setStatus] = useState<Status>({ name: 'loading' });
  const { sources, encryption } = file;
  const key = JSON.stringify([sources, encryption]);
  const load = useEffectEvent(async (signal: AbortSignal): Promise<Release | undefined> => {
    const bytes = await fetchFile(file, {
      maxBytes: MAX_BYTES + (encryption?.algorithm ? TAG_BYTES : 0),
      signal,
      onProgress: (progress) => !signal.aborted && setStatus({ name: 'loading', progress }),
    });
    const parsed = await parseModel(bytes, format);
    if (signal.aborted || !container.current) {
      parsed.release();
      return undefined;
    }
    return watchModel(container.current, parsed, format);
  });
  useEffect(() => {
    const stop = new AbortController();
    let release: Release | undefined;
    load(stop.signal).then(
      (end) => {
        release = end;
        if (stop.signal.aborted) end?.();
        else setStatus({ name: 'ready' });
      },
      () => !stop.signal.aborted && setStatus({ name: 'failed' }),
    );
    return () => {
      stop.abort();
      release?.();
    };
  }, [key, format]);

  const progress = status.name === 'loading' ? status.progress : undefined;
  return (
    <div className="absolute inset-0">
      <div
        ref={container}
        role="img"
        aria-label={formatMessage(MESSAGES.model)}
        className="size-full [&>canvas]:cursor-grab [&>canvas]:-outline-offset-2"
      />
      {status.name === 'loading' && (
        <span
          role="status"
          aria-label={formatMessage(MESSAGES.loading)}
          className="num absolute inset-0 grid place-content-center justify-items-center gap-2 text-sm text-muted-foreground"
        >
          <Spinner className="size-8" />
          {progress !== undefined && progress < 1 && `${Math.round(progress * 100)} %`}
        </span>
      )}
      {status.name === 'failed' && (
        <span role="alert" className="absolute inset-0 grid place-items-center p-4 text-center text-sm">
          {formatMessage(MESSAGES.error)}
        </span>
      )}
    </div>
  );
}
