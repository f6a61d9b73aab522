import { Blocks } from 'lucide-react';
import { downloadFileName } from '#src/core/media/file-names.ts';
import { WEBXDC_MIME } from '#src/core/media/file-types.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { FileAttachmentCard } from '#src/media/files/file-attachment-card.tsx';
import { FallbackImage } from '#src/media/pictures/fallback-image.tsx';
import type { FileToken } from '#src/chat/render/text/types.ts';

const MESSAGES = messageDescriptorMap({
  defaultName: { id: 'xdcAttachment.defaultName', defaultMessage: 'Webxdc app' },
  kind: { id: 'xdcAttachment.kind', defaultMessage: 'Webxdc app' },
});

export interface WebxdcAttachmentCardProps extends Pick<
  FileToken,
  'encryption' | 'fallbacks' | 'name' | 'size' | 'summary' | 'url'
> {
  /** Missing while the pictures of its sender wait. */
  readonly icon: string | undefined;
}

/** A mini-app that somebody has sent. It can be saved. */
export function WebxdcAttachmentCard({ icon, name, summary, ...file }: WebxdcAttachmentCardProps) {
  const { formatMessage } = useAppIntl();
  const glyph = <Blocks aria-hidden className="size-5" />;
  return (
    <FileAttachmentCard
      {...file}
      mime={WEBXDC_MIME}
      name={name ?? downloadFileName(file.url, WEBXDC_MIME)}
      title={summary || formatMessage(MESSAGES.defaultName)}
      kind={formatMessage(MESSAGES.kind)}
      icon={
        // The server of an encrypted app has its picture encrypted too.
        icon && !file.encryption?.algorithm ? (
          <FallbackImage src={icon} alt="" className="size-full rounded-md object-cover" fallback={glyph} />
        ) : (
          glyph
        )
      }
    />
  );
}
