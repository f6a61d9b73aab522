'use no memo';

import { sanitizeUrl } from '#src/core/urls/sanitize-url.ts';
import { OutsideLink } from './plain-link.tsx';

const SHOWN_CHARS = 16;

interface ShortEventLinkProps {
  /** The event's NIP-19 text; nothing is drawn without one. */
  readonly id: string | undefined;
  /** The page on which its sender has seen it. */
  readonly url?: string | undefined;
}

/** An event that is named but not shown. */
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
