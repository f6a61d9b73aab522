import { Globe } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buttonClass } from '#src/shell/ui/inputs/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { useNsiteLink } from './data/use-site-link.ts';

const MESSAGES = messageDescriptorMap({
  viewWebsite: { id: 'profileDialog.viewWebsite', defaultMessage: 'View website' },
  siteTitle: { id: 'profileDialog.siteTitle', defaultMessage: "{name}'s site" },
});

interface SiteLinkProps {
  readonly pubkey: string;
  readonly name: string;
  readonly className?: string;
  readonly onClick?: () => void;
}

/** A link to the website that a user has published with their key. */
export function SiteLink({ pubkey, name, className, onClick }: SiteLinkProps) {
  const { formatMessage } = useAppIntl();
  const { data: site } = useNsiteLink(pubkey);
  if (!site) return null;
  return (
    <a
      href={site.url}
      target="_blank"
      rel="noopener noreferrer"
      aria-label={formatMessage(MESSAGES.viewWebsite)}
      data-tip={site.title || formatMessage(MESSAGES.siteTitle, { name })}
      className={cn(buttonClass(), className)}
      onClick={onClick}
    >
      <Globe aria-hidden className="size-4" />
    </a>
  );
}
