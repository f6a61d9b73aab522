import type { CSSProperties } from 'react';
import type { Rumor } from '#src/core/contracts/events.ts';
import { useMediaPolicy } from '#src/core/media/use-media-policy.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useMediaHostHold } from '#src/media/hold/media-hold.ts';
import { FallbackImage } from '#src/media/pictures/fallback-image.tsx';
import { themeFontFamilyCss } from '#src/shell/theme/theme-fonts.ts';
import './magazine-cover.css';
import { MAGAZINE_KIND, paletteFor, parsePublication, type Publication } from './publication.ts';
import { useMagazineIssues } from './use-magazine-issues.ts';

const STICKERS = messageDescriptorMap({
  sensitive: { id: 'magazineCover.sticker.sensitive', defaultMessage: 'Sensitive' },
  issue: { id: 'magazineCover.sticker.issue', defaultMessage: 'No. {issue}' },
  issueCount: {
    id: 'magazineCover.sticker.issueCount',
    defaultMessage: '{count, plural, one {# issue} other {# issues}}',
  },
  new: { id: 'magazineCover.sticker.new', defaultMessage: 'New!' },
});

const COVERS_BEHIND = 2;
const MAX_ISSUE_CHARS = 9;

/** A cover of a magazine or issue. */
export function MagazineCover({ event }: { readonly event: Rumor }) {
  const policy = useMediaPolicy();
  const isHeld = useMediaHostHold(event.pubkey, event.id);
  const shownOf = (publication: Publication): Publication =>
    publication.image && isHeld(publication.image) ? { ...publication, image: undefined } : publication;
  const publication = shownOf(parsePublication(event));
  const isMagazine = publication.kind === MAGAZINE_KIND;
  const { data: issues = [] } = useMagazineIssues(event.pubkey, publication.identifier, isMagazine);
  const behind = issues
    .map((issue) => shownOf(parsePublication(issue)))
    .flatMap(({ image, warned }) => (image && !warned ? [image] : []))
    .slice(0, COVERS_BEHIND);
  const { background, ink, shadow, paper } = paletteFor(publication.identifier || publication.title);
  const style = {
    '--cover': background,
    '--cover-ink': ink,
    '--cover-shadow': shadow,
    '--cover-paper': paper,
    '--cover-masthead': `${themeFontFamilyCss({ family: 'Luckiest Guy' }, policy) ?? 'system-ui'}, Impact, sans-serif`,
    '--cover-print': `${themeFontFamilyCss({ family: 'Special Elite' }, policy) ?? 'system-ui'}, "Courier New", monospace`,
  };
  return (
    <div className="magazine" style={style as CSSProperties}>
      <div className="magazine-stack">
        {behind.map((image, index) => (
          <div key={image} aria-hidden className="magazine-behind" style={{ '--at': index + 1 } as CSSProperties}>
            <FallbackImage src={image} loading="lazy" />
          </div>
        ))}
        <div role="img" aria-label={publication.title} className="magazine-cover">
          <MagazineCoverFace publication={publication} />
          <MagazineCoverSticker publication={publication} issueCount={isMagazine ? issues.length : 0} />
        </div>
      </div>
      {!isMagazine && (
        <div className="mt-3 line-clamp-2 text-center font-semibold wrap-anywhere">{publication.title}</div>
      )}
    </div>
  );
}

function MagazineCoverFace({ publication }: { readonly publication: Publication }) {
  const { image, kind, warned } = publication;
  const hasPhoto = kind !== MAGAZINE_KIND && image && !warned;
  return (
    <div className="magazine-face">
      {hasPhoto ? (
        <FallbackImage
          src={image}
          loading="lazy"
          className="magazine-photo"
          fallback={<DrawnMagazineCover publication={publication} hideArt />}
        />
      ) : (
        <DrawnMagazineCover publication={publication} hideArt={warned} />
      )}
      <span className="magazine-barcode" />
      <span className="magazine-paper" />
    </div>
  );
}

interface DrawnMagazineCoverProps {
  readonly publication: Publication;
  readonly hideArt: boolean;
}

function DrawnMagazineCover({ publication: { image, summary, title, warned }, hideArt }: DrawnMagazineCoverProps) {
  const { length } = title.toUpperCase();
  const size = length <= 12 ? '16.5cqw' : length <= 24 ? '12cqw' : '9.5cqw';
  return (
    <div className="magazine-drawn">
      <div className="magazine-title" style={{ fontSize: size }}>
        {title}
      </div>
      {image && !hideArt && (
        <div className="magazine-art">
          <FallbackImage src={image} loading="lazy" />
        </div>
      )}
      {summary && !warned && (
        <div className="magazine-summary">
          <span className="line-clamp-2">{summary}</span>
        </div>
      )}
    </div>
  );
}

interface MagazineCoverStickerProps {
  readonly publication: Publication;
  readonly issueCount: number;
}

function MagazineCoverSticker({ publication: { issue, warned }, issueCount }: MagazineCoverStickerProps) {
  const { formatMessage } = useAppIntl();
  const text = () => {
    if (warned) return formatMessage(STICKERS.sensitive);
    if (issue) return formatMessage(STICKERS.issue, { issue: issue.slice(0, MAX_ISSUE_CHARS) });
    return issueCount > 0 ? formatMessage(STICKERS.issueCount, { count: issueCount }) : formatMessage(STICKERS.new);
  };
  return (
    <span className="magazine-sticker">
      <svg viewBox="0 0 100 100" aria-hidden>
        <polygon points={STAR_POINTS} />
      </svg>
      {/* A single long word that mustn't be broken. */}
      <span className={warned ? 'text-[0.5rem]' : undefined}>{text()}</span>
    </span>
  );
}

const STAR_TIPS = 16;
const STAR_POINTS = Array.from({ length: 2 * STAR_TIPS }, (_, index) => {
  const angle = (index / STAR_TIPS) * Math.PI - Math.PI / 2;
  const radius = index % 2 === 0 ? 50 : 40;
  return `${(50 + radius * Math.cos(angle)).toFixed(2)},${(50 + radius * Math.sin(angle)).toFixed(2)}`;
}).join(' ');
