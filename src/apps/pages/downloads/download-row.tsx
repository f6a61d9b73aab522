import { ArrowDown, ArrowUpRight } from 'lucide-react';
import type { ComponentProps, ReactNode } from 'react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { ReleaseAsset } from '#src/shell/updates/app-releases.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { artifactTitle, assetDetail } from './release-texts.ts';
import { useCheckedDownload } from './use-checked-download.tsx';

const DOWNLOADING = messageDescriptor({
  id: 'downloadsPage.downloading',
  defaultMessage: 'Downloading… {percent}%',
});

interface RowLook {
  readonly icon: ReactNode;
  readonly isPrimary?: boolean;
  /** For the main download of the page. */
  readonly isLarge?: boolean;
}

interface DownloadRowProps extends RowLook, Omit<ComponentProps<'a'>, 'title'> {
  readonly title: string;
  readonly detail: string;
  /** The progress of a running download. */
  readonly percent?: number | undefined;
}

/** A link to a file or, with `target`, to another page. */
export function DownloadRow({ detail, icon, isLarge, isPrimary, percent, title, ...link }: DownloadRowProps) {
  const Arrow = link.target ? ArrowUpRight : ArrowDown;
  const nudge = link.target
    ? 'group-hover:translate-x-0.5 group-hover:-translate-y-0.5'
    : 'group-hover:translate-y-0.5';
  return (
    <a
      {...link}
      aria-busy={percent !== undefined || undefined}
      className={cn(
        'group cut relative flex min-h-18 w-full items-center gap-3 px-4 py-3 text-start transition-colors',
        isPrimary ? 'btn-primary bg-primary text-primary-foreground' : 'bg-wash-2 hover:bg-wash-3',
        isLarge && 'min-h-20',
      )}
    >
      <span aria-hidden className="flex-none">
        {icon}
      </span>
      <span className="min-w-0 flex-1">
        <span className={cn('block font-semibold wrap-anywhere', isLarge && 'text-lg')}>{title}</span>{' '}
        {detail && <span className={cn('num block text-sm', !isPrimary && 'text-muted-foreground')}>{detail}</span>}
      </span>
      <Arrow aria-hidden className={cn('transition-transform in-[[data-reduce-motion]]:translate-none!', nudge)} />
      {percent !== undefined && (
        <span aria-hidden className="absolute inset-x-0 bottom-0 h-1">
          <span
            className={cn(
              'block h-full transition-[width] duration-150',
              isPrimary ? 'bg-current opacity-50' : 'bg-accent2',
            )}
            style={{ width: `${percent}%` }}
          />
        </span>
      )}
    </a>
  );
}

interface AssetRowProps extends RowLook {
  readonly asset: ReleaseAsset;
  readonly title?: string;
  readonly detail?: string;
}

/** A file of a release, which is verified before it is saved. */
export function AssetRow({ asset, detail = assetDetail(asset), title, ...look }: AssetRowProps) {
  const { formatMessage } = useAppIntl();
  const { onClick, percent, question } = useCheckedDownload(asset);
  return (
    <>
      <DownloadRow
        {...look}
        href={asset.url}
        download={asset.filename}
        title={title ?? artifactTitle(asset.label).title}
        detail={percent === undefined ? detail : formatMessage(DOWNLOADING, { percent })}
        percent={percent}
        onClick={onClick}
      />
      {question}
    </>
  );
}
