'use no memo';

import type { ReactNode } from 'react';
import { displayHost, sanitizeUrl } from '#src/core/urls/sanitize-url.ts';
import { useIsCoarsePointer } from '#src/shell/gestures/use-media-query.ts';
import { COPY_URL } from '#src/chat/timeline/dom-attributes.ts';
import { shownAddress, shownLinkWords } from './shown-address.ts';

export const LINK_CLASS = 'text-primary underline decoration-1 underline-offset-3 hover:decoration-2';

interface OutsideLinkProps {
  readonly href: string;
  readonly children: ReactNode;
}

/** An external link that passes no information about this page to its target. */
export const OutsideLink = ({ href, children, ...attributes }: OutsideLinkProps & Record<`data-${string}`, string>) => (
  <a href={href} target="_blank" rel="noopener noreferrer" className={LINK_CLASS} {...attributes}>
    {children}
  </a>
);

/** A URL in a text. If it may not be linked, it remains plain text. */
export function PlainLink({ url }: { readonly url: string }) {
  const href = sanitizeUrl(url);
  // Surrounding right-to-left text must not change the order of the URL's parts.
  const text = <bdi dir="ltr">{shownAddress(url)}</bdi>;
  return href ? <OutsideLink href={href}>{text}</OutsideLink> : text;
}

export interface MarkdownLinkProps {
  readonly text: string;
  readonly href: string;
}

/** A link with its own text. On touch screens, which have no tooltips, the host is shown after it. */
export function MarkdownLink({ text, href }: MarkdownLinkProps) {
  const words = shownLinkWords(text, href);
  const host = displayHost(href);
  const namesHost = words.toLowerCase().includes(host.toLowerCase());
  return (
    <OutsideLink href={href} data-tip={shownAddress(href)} {...{ [COPY_URL]: href }}>
      <bdi>{words}</bdi>
      {!namesHost && <HostOnTouch host={host} />}
    </OutsideLink>
  );
}

function HostOnTouch({ host }: { readonly host: string }) {
  const isTouch = useIsCoarsePointer();
  return isTouch && <span className="text-muted-foreground"> ({host})</span>;
}
