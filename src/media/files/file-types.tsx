import { File, FileArchive, FileAudio, FileImage, FileText, FileVideo, type LucideIcon } from 'lucide-react';

const ICONS: readonly (readonly [type: RegExp, icon: LucideIcon])[] = [
  [/^video\//, FileVideo],
  [/^audio\//, FileAudio],
  [/^image\//, FileImage],
  [/zip|tar|gzip|rar|7z|compress/, FileArchive],
  [/^text\/|pdf|json|xml|csv|msword|document|spreadsheet|presentation/, FileText],
];

export function FileTypeIcon({ mime = '' }: { readonly mime: string | undefined }) {
  const type = mime.toLowerCase();
  const Icon = ICONS.find(([pattern]) => pattern.test(type))?.[1] ?? File;
  return <Icon aria-hidden className="size-5" />;
}

/** Such as "PDF", from the file extension or else the MIME type. */
export function fileTypeLabel(name: string, mime = ''): string | undefined {
  const extension = /^.+\.([^.]+)$/.exec(name)?.[1];
  const subtype = mime
    .split('/')[1]
    ?.replace(/^x-/, '')
    .replace(/^vnd\./, '');
  return (extension ?? subtype)?.toUpperCase() || undefined;
}
