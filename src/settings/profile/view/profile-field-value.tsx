import { Globe, Mail } from 'lucide-react';
import { useContext, useState } from 'react';
import { faviconUrl } from '#src/core/media/favicon-url.ts';
import { useProxiedMediaUrl } from '#src/core/media/use-media-policy.ts';
import { sanitizeMediaUrl, sanitizeUrl } from '#src/core/urls/sanitize-url.ts';
import { ShowAvatarsContext } from '#src/shell/ui/people/avatar.tsx';
import { PlainImage } from '#src/media/pictures/still-aware-image.tsx';

const IMAGE = /\.(gif|png|jpe?g|webp|avif)([?#]|$)/i;
const AUDIO = /\.(mp3|og[ga]|wav|m4a|opus|flac|aac)([?#]|$)/i;
const VIDEO = /\.(mp4|webm|mov|m4v)([?#]|$)/i;
const EMAIL = /^[^\s@]+@[^\s@]+\.[^\s@]+$/;

const LINK = 'flex w-fit max-w-full items-center gap-1.5 underline-offset-3 hover:underline';

interface ProfileFieldValueProps {
  /** The owner of the profile. */
  readonly pubkey: string;
  readonly value: string;
}

/** Renders the value as an image, a player, a link or plain text. */
export function ProfileFieldValue({ pubkey, value }: ProfileFieldValueProps) {
  const url = sanitizeUrl(value);
  const isShown = useContext(ShowAvatarsContext);
  // Media from private networks isn't loaded, but links there still work.
  const media = useProxiedMediaUrl(url && isShown(url, pubkey) ? sanitizeMediaUrl(url) : undefined);
  if (url && media && IMAGE.test(url)) {
    return (
      <a href={url} aria-label={url} target="_blank" rel="noopener noreferrer">
        <PlainImage src={media} alt="" loading="lazy" decoding="async" className="max-h-80 max-w-full rounded-lg" />
      </a>
    );
  }
  if (url && media && AUDIO.test(url)) {
    // oxlint-disable-next-line jsx-a11y/media-has-caption
    return <audio src={media} controls preload="none" className="w-full" />;
  }
  if (url && media && VIDEO.test(url)) {
    // oxlint-disable-next-line jsx-a11y/media-has-caption
    return <video src={media} controls preload="metadata" className="max-h-80 max-w-full rounded-lg" />;
  }
  if (url) {
    return (
      <a href={url} target="_blank" rel="noopener noreferrer" className={LINK}>
        <FaviconIcon url={url} />
        <span className="truncate">{url.replace(/^https?:\/\//, '').replace(/\/$/, '')}</span>
      </a>
    );
  }
  const text = value.trim();
  if (EMAIL.test(text)) {
    return (
      <a href={`mailto:${text}`} className={LINK}>
        <Mail aria-hidden className="size-4 shrink-0" />
        <span className="truncate">{text}</span>
      </a>
    );
  }
  return <span className="wrap-anywhere">{value}</span>;
}

function FaviconIcon({ url }: { readonly url: string }) {
  const src = faviconUrl(url);
  const [failed, setFailed] = useState<string>();
  if (!src || failed === src) return <Globe aria-hidden className="size-4 shrink-0" />;
  return <PlainImage src={src} alt="" loading="lazy" className="size-4 shrink-0" onError={() => setFailed(src)} />;
}
