import { ExternalLink, Globe } from 'lucide-react';
import { displayHost, sanitizeExternalUrl } from '#src/core/urls/sanitize-url.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { shareUrl } from '#src/media/device/share.ts';
import { FaviconIcon } from '../link-cards/favicon-icon.tsx';

const VIEW = { id: 'embeddedNote.viewOnHost', defaultMessage: 'View on {host}' };

/** A link to the web page of a quoted event. Renders nothing for the app's own pages. */
export function ViewOnHostLink({ url }: { readonly url: string | undefined }) {
  const { formatMessage } = useAppIntl();
  const href = sanitizeExternalUrl(url);
  if (!href) return null;
  return (
    <a
      href={href}
      target="_blank"
      rel="noopener noreferrer"
      className="mt-1.5 flex min-w-0 items-center gap-1.5 text-sm text-muted-foreground hover:text-foreground hover:underline touch:mt-0 touch:min-h-8"
      onClick={(event) => {
        event.preventDefault();
        event.stopPropagation();
        void shareUrl(href);
      }}
    >
      <FaviconIcon url={href} fallback={<Globe aria-hidden className="size-4 flex-none" />} />
      <span className="truncate">{formatMessage(VIEW, { host: displayHost(href) })}</span>
      <ExternalLink aria-hidden className="size-3.5 flex-none stroke-2" />
    </a>
  );
}
