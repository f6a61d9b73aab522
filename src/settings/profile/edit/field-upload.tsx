import { Upload } from 'lucide-react';
import { useRef, useState, type ChangeEvent } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useMediaUploads } from '#src/media/upload/use-upload-file.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { uploadAttachment } from '#src/chat/composer/attach/upload-attachment.ts';
import type { MediaAccept } from './profile-fields.ts';

const MESSAGES = messageDescriptorMap({
  chooseFile: { id: 'profileSettings.chooseFile', defaultMessage: 'Choose file to upload' },
  chooseMedia: { id: 'profileSettings.chooseMedia', defaultMessage: 'Choose a media file to upload' },
  uploaded: { id: 'profileSettings.uploaded', defaultMessage: 'Uploaded' },
  mediaUploaded: { id: 'profileSettings.mediaUploaded', defaultMessage: 'Media file uploaded' },
  uploadFailed: { id: 'profileSettings.uploadFailed', defaultMessage: 'Upload failed' },
  pleaseTryAgain: { id: 'profileSettings.pleaseTryAgain', defaultMessage: 'Please try again.' },
});

const FORMATS: Readonly<Record<MediaAccept, string>> = {
  'audio/*': 'MP3, OGG, WAV, FLAC, AAC, M4A, Opus',
  'image/*': 'JPG, PNG, GIF, WebP, SVG, AVIF',
  'video/*': 'MP4, WebM, MOV',
};

interface FieldUploadProps {
  readonly accept: MediaAccept | undefined;
  readonly onUploaded: (url: string) => void;
}

/** Uploads a file to the account's media servers and puts its address into the field. */
export function FieldUpload({ accept, onUploaded }: FieldUploadProps) {
  const { formatMessage } = useAppIntl();
  const uploads = useMediaUploads();
  const input = useRef<HTMLInputElement>(null);
  const [isUploading, setIsUploading] = useState(false);
  const onChosen = async (event: ChangeEvent<HTMLInputElement>) => {
    const [file] = event.currentTarget.files ?? [];
    event.currentTarget.value = '';
    if (!file) return;
    setIsUploading(true);
    try {
      const signal = new AbortController().signal;
      onUploaded((await uploadAttachment(file, { uploads, isEncrypted: false, signal })).url);
      toast({ title: formatMessage(MESSAGES.uploaded), description: formatMessage(MESSAGES.mediaUploaded) });
    } catch {
      toast({
        variant: 'destructive',
        title: formatMessage(MESSAGES.uploadFailed),
        description: formatMessage(MESSAGES.pleaseTryAgain),
      });
    }
    setIsUploading(false);
  };
  const label = accept
    ? `${formatMessage(MESSAGES.chooseFile)}\n${FORMATS[accept]}`
    : formatMessage(MESSAGES.chooseMedia);
  return (
    <>
      <input
        ref={input}
        type="file"
        accept={accept ?? 'image/*,video/*,audio/*'}
        hidden
        onChange={(event) => void onChosen(event)}
      />
      <IconButton label={label} disabled={isUploading} onClick={() => input.current?.click()}>
        {isUploading ? <Spinner className="size-4" /> : <Upload />}
      </IconButton>
    </>
  );
}
