import { PUBLIC_WEB_ORIGIN } from '#src/core/config/web-origin.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { DownloadRow } from './download-row.tsx';
import { AppleMark } from './platform-marks.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'downloadsPage.ios.webTitle', defaultMessage: 'Open OSTREL in your browser' },
  detail: { id: 'downloadsPage.ios.webDetail', defaultMessage: 'Use OSTREL on iPhone and iPad' },
});

/** On iPhones and iPads, the app runs as a web page. */
export function WebAppRow({ isLarge = false }: { readonly isLarge?: boolean }) {
  const { formatMessage } = useAppIntl();
  return (
    <DownloadRow
      href={PUBLIC_WEB_ORIGIN}
      target="_blank"
      rel="noopener noreferrer"
      icon={<AppleMark className={isLarge ? 'size-8' : 'size-6'} />}
      title={formatMessage(MESSAGES.title)}
      detail={formatMessage(MESSAGES.detail)}
      isPrimary
      isLarge={isLarge}
    />
  );
}
