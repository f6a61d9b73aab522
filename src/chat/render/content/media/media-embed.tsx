import { downloadFileName } from '#src/core/media/file-names.ts';
import { FileAttachmentCard } from '#src/media/files/file-attachment-card.tsx';
import { VideoPlayer } from '#src/media/video/video-player.tsx';
import type { FileToken } from '#src/chat/render/text/types.ts';
import { AudioMessagePlayer } from '../audio/audio-message-player.tsx';
import { HeldMediaPlaceholder } from '../pictures/held-media-placeholder.tsx';
import type { MediaView } from '../token-view.ts';
import { fileKindOf } from './file-kind.ts';
import { WebxdcAttachmentCard } from './webxdc-attachment-card.tsx';

export interface MediaEmbedProps {
  readonly token: FileToken;
  readonly media: MediaView;
}

/** A player for video or audio, or a file that can be saved. Held-back media isn't loaded. */
export function MediaEmbed({ token, media }: MediaEmbedProps) {
  const { url, mime, encryption, name, size } = token;
  const kind = fileKindOf(token);
  // The sender can name fallback URLs on any host.
  const mayLoad = (address: string) => media.holdReason(address) === undefined;
  const file = { mime, encryption, fallbacks: token.fallbacks?.filter(mayLoad) };
  const picture = token.thumb && mayLoad(token.thumb) ? token.thumb : undefined;
  if (kind === 'app')
    return (
      <WebxdcAttachmentCard
        {...file}
        {...{ url, name, size }}
        summary={token.summary}
        icon={picture}
        topic={token.topic}
        messageId={media.messageId}
        channelId={media.channelId}
      />
    );
  if (kind === 'file') return <FileAttachmentCard {...file} {...{ url, name, size }} thumbnail={picture} />;
  if (kind === 'old film') {
    return <FileAttachmentCard {...file} {...{ url, size }} name={name ?? downloadFileName(url, mime ?? '')} />;
  }
  const host = media.holdReason(url);
  if (host !== undefined) {
    const { isAuthorBlocked, reveal } = media;
    return <HeldMediaPlaceholder kind={kind} host={host} blocked={isAuthorBlocked} onLoad={reveal} />;
  }
  if (kind === 'audio') {
    const { waveform, duration } = token;
    return <AudioMessagePlayer {...file} {...{ waveform, duration, name, size }} src={url} />;
  }
  const { dim, blurhash, alt, spoiler } = token;
  return <VideoPlayer {...file} {...{ dim, blurhash, alt, spoiler }} src={url} poster={picture} gif={kind === 'gif'} />;
}
