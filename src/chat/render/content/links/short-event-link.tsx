'use no memo';

import { sanitizeUrl } from '#src/core/urls/sanitize-url.ts';
import { OutsideLink } from './plain-link.tsx';

const SHOWN_CHARS = 16;

interface ShortEventLinkProps {
  /** The event's NIP-19 identifier. Without one, nothing is rendered. */
  readonly id: string | undefined;
  /** The web page where the sender saw the event. */
  readonly url?: string | undefined;
}

/** A reference to an event without a preview. */
export function ShortEventLink({ id, url }: ShortEventLinkProps) {
  if (!id) return null;
  const text = `${id.slice(0, SHOWN_CHARS)}…`;
  const href = sanitizeUrl(url);
  return href ? (
    <OutsideLink href={href} data-tip={href}>
      {text}
    </OutsideLink>
  ) : (
    <span className="text-muted-foreground">{text}</span>
  );
}
