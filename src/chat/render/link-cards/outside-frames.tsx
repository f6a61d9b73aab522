// Posts from two sites that can only be shown in the sites' own iframes. These report their height.
import { useEffect, useRef, useState, type ReactNode } from 'react';
import { isRecord, parseJsonObject } from '#src/core/shapes.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { getEmbedHeight, rememberEmbedHeight } from '#src/media/pictures/embed-heights.ts';
import { currentThemeMode } from '#src/shell/theme/theme-mode.ts';
import { SERVICES } from './services.ts';

const TITLES = messageDescriptorMap({
  tweet: { id: 'tweetEmbed.title', defaultMessage: 'Tweet' },
  instagram: { id: 'instagramEmbed.title', defaultMessage: 'Instagram post' },
});

/** A frame that hasn't reported anything for this long after loading is blocked or shows an error. */
const SILENT_AFTER_LOAD_MS = 5_000;
const SILENT_AFTER_SHOW_MS = 15_000;

export interface PostFrameProps {
  readonly type: 'tweet' | 'instagram';
  readonly id: string;
  /** Shown instead of a frame that has failed. */
  readonly fallback: ReactNode;
}

export function PostFrame({ type, id, fallback }: PostFrameProps) {
  const { formatMessage } = useAppIntl();
  const frame = useRef<HTMLIFrameElement>(null);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  const isAlive = useRef(false);
  const [hasFailed, setHasFailed] = useState(false);
  const isTweet = type === 'tweet';
  const key = `${type}:${id}`;
  const [height, setHeight] = useState(() => getEmbedHeight(key));
  const { frame: origin } = isTweet ? SERVICES.twitter : SERVICES.instagram;
  const waitFor = (ms: number) => {
    if (isAlive.current) return;
    clearTimeout(timer.current);
    timer.current = setTimeout(() => setHasFailed(true), ms);
  };

  useEffect(() => {
    const hear = (event: MessageEvent<unknown>) => {
      if (event.origin !== origin || event.source !== frame.current?.contentWindow) return;
      const message = isTweet ? readTweetMessage(event.data) : readInstagramMessage(event.data);
      if (!message) return;
      isAlive.current = true;
      clearTimeout(timer.current);
      if (!message.height) return;
      rememberEmbedHeight(key, message.height);
      setHeight(message.height);
    };
    window.addEventListener('message', hear);
    return () => window.removeEventListener('message', hear);
  }, [isTweet, key, origin]);

  useEffect(() => {
    const element = frame.current;
    if (!element || typeof IntersectionObserver === 'undefined') return undefined;
    const observer = new IntersectionObserver(([entry]) => {
      if (!entry?.isIntersecting) return;
      observer.disconnect();
      if (timer.current === undefined) waitFor(SILENT_AFTER_SHOW_MS);
    });
    observer.observe(element);
    return () => {
      observer.disconnect();
      clearTimeout(timer.current);
    };
  }, []);

  if (hasFailed) return fallback;
  const query = new URLSearchParams({ id, dnt: 'true', theme: currentThemeMode() });
  return (
    <iframe
      ref={frame}
      src={isTweet ? `${origin}/embed/Tweet.html?${query}` : `${origin}/p/${id}/embed/captioned/`}
      title={formatMessage(TITLES[type])}
      loading="lazy"
      scrolling="no"
      allowFullScreen
      sandbox="allow-scripts allow-same-origin allow-popups"
      className={isTweet ? 'block min-h-62.5 w-full rounded-lg' : 'block min-h-120 w-full rounded-lg bg-white'}
      style={{ height }}
      onLoad={() => waitFor(SILENT_AFTER_LOAD_MS)}
    />
  );
}

/** Any message from the site proves that the frame works; some also report its height. */
interface FrameWord {
  readonly height?: number | undefined;
}

function readTweetMessage(data: unknown): FrameWord | undefined {
  const word = isRecord(data) ? data['twttr.embed'] : undefined;
  if (!isRecord(word)) return undefined;
  const size: unknown = Array.isArray(word['params']) ? word['params'][0] : undefined;
  return { height: word['method'] === 'twttr.private.resize' ? heightOf(size) : undefined };
}

function readInstagramMessage(data: unknown): FrameWord | undefined {
  const word = typeof data === 'string' ? parseJsonObject(data) : data;
  return isRecord(word) && word['type'] === 'MEASURE' ? { height: heightOf(word['details']) } : undefined;
}

const heightOf = (size: unknown): number | undefined => {
  const height = isRecord(size) ? size['height'] : undefined;
  return typeof height === 'number' && height > 0 && Number.isFinite(height) ? height : undefined;
};
