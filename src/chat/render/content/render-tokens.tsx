'use no memo';

// Renders the tokens of a message. Until the code of a card has loaded, its link is shown.
import { Fragment, type ReactNode } from 'react';
import { encodeRelayForRoute } from '#src/core/config/relay-url.ts';
import { safeNaddrEncode, safeNeventEncode } from '#src/core/nostr/nip19.ts';
import { sanitizeUrl } from '#src/core/urls/sanitize-url.ts';
import { isPngSource } from '#src/media/cards/is-png-source.ts';
import { Link } from '#src/shell/routes/router.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import { isInlineToken } from '#src/chat/render/text/is-inline-token.ts';
import { groupRoutePath } from '#src/chat/render/text/links/group-address.ts';
import { parseInlineMarkdown } from '#src/chat/render/text/markdown/parse-inline-markdown.ts';
import type {
  BlockToken,
  ContentImageRef,
  InlineToken,
  ListToken,
  MessageToken,
  PreviewToken,
  TableToken,
} from '#src/chat/render/text/types.ts';
import { isCardSetApart } from '#src/chat/render/text/trim-around-blocks.ts';
import { renderCustomEmojis } from '#src/personal/emoji/render-custom-emojis.tsx';
import { CodeBlock } from './code/code-block.tsx';
import { InlineCode } from './code/inline-code.tsx';
import { highlightText } from './inline/highlight-text.tsx';
import { renderInlineMarkdown, renderInlineNodes } from './inline/render-inline-nodes.tsx';
import { Hashtag } from './links/hashtag.tsx';
import { MentionChip, UnknownMention } from './links/mention-chip.tsx';
import { letKeysScroll } from './let-keys-scroll.ts';
import { LINK_CLASS, MarkdownLink, OutsideLink, PlainLink } from './links/plain-link.tsx';
import { CHIP_CLASS, SelfLinkChip } from './links/self-link-chip.tsx';
import { shownAddress } from './links/shown-address.ts';
import { ShortEventLink } from './links/short-event-link.tsx';
import { MathRender } from './math/math-render.tsx';
import { MediaPlace } from './media/media-place.tsx';
import { ContentImage } from './pictures/content-image.tsx';
import { ImageGallery } from './pictures/image-gallery.tsx';
import { PngImage } from './pictures/png-image.tsx';
import { PlaceCard } from './links/place-card.tsx';
import { addressTarget, cardPlace, isPlainLinkExpected, shownCardHeight } from '../quotes/card-place.ts';
import type { TokenView } from './token-view.ts';

const CashuToken = lazyPart('page', async () => (await import('./money/cashu-token.tsx')).CashuToken);
const PaymentLink = lazyPart('page', async () => (await import('./money/payment-link.tsx')).PaymentLink);
const LightningInvoiceChip = lazyPart(
  'page',
  async () => (await import('./money/lightning-invoice-chip.tsx')).LightningInvoiceChip,
);
const HeldMediaPlaceholder = lazyPart(
  'page',
  async () => (await import('./pictures/held-media-placeholder.tsx')).HeldMediaPlaceholder,
);
const GlossaryText = lazyPart('page', async () => (await import('./inline/glossary-text.tsx')).GlossaryText);
const MediaEmbed = lazyPart('page', async () => (await import('./media/media-embed.tsx')).MediaEmbed);

const GiftEmbed = lazyPart('elsewhere', async () => (await import('../cards/gift-embed.tsx')).GiftEmbed);
const PreviewCard = lazyPart('elsewhere', async () => (await import('../cards/preview-card.tsx')).PreviewCard);

/** `isNested` is set inside quotes, lists and the like, where images are only links. */
export function renderTokenRun(tokens: readonly MessageToken[], view: TokenView, isNested = false): ReactNode[] {
  const drawn: ReactNode[] = [];
  let at = 0;
  while (at < tokens.length) {
    const start = at;
    const run: InlineToken[] = [];
    for (let token = tokens[at]; token && isInlineToken(token); token = tokens[++at]) run.push(token);
    if (run.length > 0) drawn.push(<Fragment key={start}>{renderInlineRun(run, view)}</Fragment>);
    const block = tokens[at];
    if (block && !isInlineToken(block))
      drawn.push(<Fragment key={at++}>{renderBlock(block, view, isNested)}</Fragment>);
  }
  return drawn;
}

/** Emphasis can span links, mentions and code. */
function renderInlineRun(run: readonly InlineToken[], view: TokenView): ReactNode {
  const { glossary } = view;
  const renderPlain = (text: string) =>
    highlightText(text, view.highlight, (piece) =>
      renderCustomEmojis(piece, view.emojis, view.emojiClass, view.author),
    );
  // An array, because the element needs a key among siblings without keys.
  const renderText = (text: string) =>
    glossary
      ? [
          <SeldomPart key="terms" place={renderPlain(text)}>
            <GlossaryText text={text} tags={glossary} renderPlain={renderPlain} />
          </SeldomPart>,
        ]
      : renderPlain(text);
  const [first] = run;
  if (run.length === 1 && first?.type === 'text' && !first.isPlain)
    return renderInlineMarkdown(first.value, renderText);
  const parts = run.map((token) => (token.type === 'text' && !token.isPlain ? token.value : { atom: token }));
  return renderInlineNodes(parseInlineMarkdown(parts), renderText, (atom, key) => (
    <Fragment key={key}>{renderAtom(atom, view)}</Fragment>
  ));
}

function renderAtom(token: InlineToken, view: TokenView): ReactNode {
  switch (token.type) {
    case 'text':
      return token.value;
    case 'inline-code':
      return <InlineCode code={token.code} />;
    case 'math':
      return <MathRender latex={token.latex} raw={token.raw} display={false} space={view.formulaSpace} />;
    case 'md-link': {
      const href = sanitizeUrl(token.url);
      return href ? <MarkdownLink text={token.text} href={href} /> : token.text;
    }
    case 'mention':
    case 'text-mention':
      return view.isRollCall ? (
        <UnknownMention pubkey={token.pubkey} />
      ) : (
        <MentionChip pubkey={token.pubkey} noAtPrefix={view.noMentionAtPrefix} />
      );
    case 'everyone-mention':
      return <span className={CHIP_CLASS}>{token.raw}</span>;
    case 'hashtag':
      return <Hashtag tag={token.tag} raw={token.raw} />;
    case 'nostr-link':
      return <ShortEventLink id={token.raw} />;
    case 'relay-link':
      return (
        <Link to={`/s/${encodeRelayForRoute(token.url)}`} className={LINK_CLASS}>
          {shownAddress(token.url)}
        </Link>
      );
    case 'inline-link':
      return <PlainLink url={token.url} />;
    case 'magnet-link':
    case 'nsite-link':
      return <OutsideLink href={token.url}>{shownAddress(token.url)}</OutsideLink>;
    case 'payment-link':
      return (
        <SeldomPart place={token.url}>
          <PaymentLink url={token.url} />
        </SeldomPart>
      );
    case 'self-link':
      return <SelfLinkChip url={token.url} path={token.path} />;
  }
}

function renderBlock(token: BlockToken, view: TokenView, isNested: boolean): ReactNode {
  switch (token.type) {
    case 'code-block':
      return <CodeBlock code={token.code} lang={token.lang} />;
    case 'quote':
      return (
        <blockquote className="my-1 border-s-3 border-input/50 ps-3">
          {renderTokenRun(token.tokens, { ...view, glossary: undefined }, true)}
        </blockquote>
      );
    case 'heading':
      return (
        <div
          role="heading"
          aria-level={token.level}
          className={cn('mt-1 font-bold', HEADINGS[token.level] ?? 'text-ui')}
        >
          {renderTokenRun(token.tokens, view, true)}
        </div>
      );
    case 'subtext':
      return <div className="text-xs text-muted-foreground">{renderTokenRun(token.tokens, view, true)}</div>;
    case 'list':
      return renderListToken(token, view);
    case 'table':
      return renderTable(token, view);
    case 'rule':
      return <hr className="my-2 border-line" />;
    case 'image-embed':
      return isNested ? <PlainLink url={token.url} /> : renderImages([token], view);
    case 'image-gallery':
      return renderImages(token.urls, view);
    case 'self-chat-embed': {
      const isDialog = token.route.kind === 'tavrine' && token.route.dialogId !== undefined;
      const link = <SelfLinkChip url={token.url} path={token.path} />;
      if (isNested || !view.hasQuotes || isDialog) return link;
      return <PlaceCard token={token} link={link} media={view.media} />;
    }
    case 'group-invite-embed': {
      const link = <SelfLinkChip url={token.url} path={groupRoutePath(token.group)} />;
      if (isNested || !view.hasQuotes || view.media.isHeld) return inPlaceOfCard(token, link, isNested);
      return <PlaceCard token={token} link={link} media={view.media} />;
    }
    case 'nevent-embed':
    case 'naddr-embed':
    case 'link-embed':
      return renderPreview(token, view, isNested);
    case 'lightning-invoice':
      return (
        <SeldomPart place={<MoneyPlace text={token.invoice} className="my-0.5 h-6.5" />}>
          <LightningInvoiceChip invoice={token.invoice} />
        </SeldomPart>
      );
    case 'cashu-token':
      return (
        <SeldomPart place={<MoneyPlace text={token.raw} className="my-1 h-14" height={shownCardHeight(token.raw)} />}>
          <CashuToken raw={token.raw} holdReason={view.media.holdReason} />
        </SeldomPart>
      );
    case 'media-embed':
    case 'file-embed':
      if (isNested) return <PlainLink url={token.url} />;
      return (
        <SeldomPart place={<MediaPlace token={token} />}>
          <MediaEmbed token={token} media={view.media} />
        </SeldomPart>
      );
    case 'velk-invite-embed':
    case 'invite-embed': {
      const link = <PlainLink url={token.url} />;
      if (isNested || view.media.isHeld) return inPlaceOfCard(token, link, isNested);
      return <PlaceCard token={token} link={link} media={view.media} />;
    }
    case 'gift-embed': {
      const link = <PlainLink url={token.url} />;
      if (isNested || view.media.isHeld) return inPlaceOfCard(token, link, isNested);
      return (
        <SeldomPart place={<div className="my-1 h-26 touch:h-31">{link}</div>}>
          <GiftEmbed from={token.from} author={view.author} />
        </SeldomPart>
      );
    }
    case 'math':
      return <MathRender latex={token.latex} raw={token.raw} display space={view.formulaSpace} />;
  }
}

/**
 * White space around cards has been trimmed, so a link that replaces a card needs its own line. Nested texts keep their
 * white space.
 */
const inPlaceOfCard = (token: BlockToken, link: ReactNode, isNested: boolean): ReactNode =>
  !isNested && isCardSetApart(token) ? <span className="block">{link}</span> : link;

/** The link, or its card where one is allowed. */
function renderPreview(token: PreviewToken, { author, hasQuotes, media }: TokenView, isNested: boolean): ReactNode {
  const isLink = token.type === 'link-embed';
  const link = isLink ? <PlainLink url={token.url} /> : <ShortEventLink {...shortLinkOf(token)} />;
  if (isNested || media.isHeld || (!isLink && !hasQuotes)) return inPlaceOfCard(token, link, isNested);
  return (
    <SeldomPart place={isLink && isPlainLinkExpected(token.url) ? link : placeOfPreview(token, link)}>
      <PreviewCard token={token} author={author} media={media} />
    </SeldomPart>
  );
}

function placeOfPreview(token: PreviewToken, link: ReactNode): ReactNode {
  const { className, style } =
    token.type === 'naddr-embed'
      ? cardPlace(addressTarget(token.addr), token.addr.kind)
      : cardPlace(token.type === 'link-embed' ? token.url : token.eventId);
  const place = (content: ReactNode) => (
    <div className={cn('my-1', className)} style={style}>
      {content}
    </div>
  );
  // The links of some events stay above their cards.
  if (token.type !== 'naddr-embed' || isCardSetApart(token)) return place(link);
  return (
    <>
      {link}
      {place(null)}
    </>
  );
}

function shortLinkOf(token: Exclude<PreviewToken, { readonly type: 'link-embed' }>) {
  if (token.type === 'naddr-embed') return { id: safeNaddrEncode(token.addr), url: token.url };
  const { eventId: id, author, relays, sourceUrl } = token;
  return { id: safeNeventEncode({ id, author, relays }), url: sourceUrl };
}

interface MoneyPlaceProps {
  readonly text: string;
  readonly className: string;
  readonly height?: number | undefined;
}

const MoneyPlace = ({ text, className, height }: MoneyPlaceProps) => (
  <span className={cn('block truncate', className)} style={{ height }}>
    {text}
  </span>
);

const HEADINGS: Readonly<Record<number, string>> = { 1: 'text-lg', 2: 'text-[1rem]/6' };

function renderImages(images: readonly ContentImageRef[], { media }: TokenView): ReactNode {
  const { holdReason, isAuthorBlocked, reveal, openImage } = media;
  const reason = images
    .flatMap(({ url, thumb }) => [holdReason(url), thumb && holdReason(thumb)])
    .find((each) => each !== undefined);
  if (reason !== undefined) {
    return (
      <SeldomPart place={<span className="my-1 block h-12" />}>
        <HeldMediaPlaceholder
          kind="image"
          count={images.length}
          host={reason}
          blocked={isAuthorBlocked}
          onLoad={reveal}
        />
      </SeldomPart>
    );
  }
  // The sender can name fallback URLs on any host.
  const allowed = images.map((image) =>
    image.fallbacks?.some((url) => holdReason(url) !== undefined)
      ? { ...image, fallbacks: image.fallbacks.filter((url) => holdReason(url) === undefined) }
      : image,
  );
  const open = (index: number) => {
    const image = images[index];
    if (image) openImage(image);
  };
  const [first] = allowed;
  if (!first) return null;
  if (allowed.length > 1) return <ImageGallery images={allowed} onOpen={open} />;
  const Image = isPngSource(first.url, first.mime) && !first.spoiler ? PngImage : ContentImage;
  return <Image image={first} onOpen={() => open(0)} />;
}

function renderListToken(list: ListToken, view: TokenView, depth = 0): ReactNode {
  const { ordered, start, items, children } = list;
  const List = ordered ? 'ol' : 'ul';
  return (
    <List
      start={ordered ? start : undefined}
      className={cn(
        'ps-6 whitespace-normal',
        depth === 0 && 'my-1',
        ordered ? 'list-decimal' : depth % 2 === 0 ? 'list-disc' : 'list-[circle]',
      )}
    >
      {items.map((item, index) => {
        const nested = children?.[index];
        return (
          <li key={index} className="whitespace-pre-wrap">
            {renderTokenRun(item, view, true)}
            {nested && renderListToken(nested, view, depth + 1)}
          </li>
        );
      })}
    </List>
  );
}

const ALIGN = { left: 'text-left', center: 'text-center', right: 'text-right' } as const;

function renderTable({ align, header, rows }: TableToken, view: TokenView): ReactNode {
  const cellClass = (column: number) => cn('border border-line px-2 py-1 align-top', ALIGN[align[column] ?? 'left']);
  return (
    <div ref={letKeysScroll} className="my-1 max-w-full overflow-x-auto">
      <table className="border-collapse text-ui">
        <thead className="bg-wash">
          <tr>
            {header.map((cell, column) => (
              <th key={column} className={cn(cellClass(column), 'font-semibold')}>
                {renderTokenRun(cell, view, true)}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((row, index) => (
            <tr key={index}>
              {row.map((cell, column) => (
                <td key={column} className={cellClass(column)}>
                  {renderTokenRun(cell, view, true)}
                </td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}
