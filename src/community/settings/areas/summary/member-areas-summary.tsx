import { Check, Star } from 'lucide-react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import { AREAS_MESSAGES } from '../areas-messages.ts';
import type { AreasCatalog } from '../catalog/types.ts';
import type { MemberFacets } from '../facets/member-facets.ts';
import { FoldSection } from '../fold-section.tsx';
import { FEW, summarizeFacets, type SummaryArea } from './summarize-facets.ts';

export interface MemberAreasSummaryProps {
  readonly facets: MemberFacets;
  readonly catalog: AreasCatalog;
}

const KnownIcon = () => <Star aria-hidden className="size-3.5 flex-none fill-current text-primary" />;

/** A member's interests and knowledge. Renders nothing if they haven't stated any. */
export function MemberAreasSummary({ catalog, facets }: MemberAreasSummaryProps) {
  const { formatMessage, locale } = useAppIntl();
  const summary = summarizeFacets(facets, catalog, { formatMessage, locale });
  if (!summary) return null;
  return (
    <div className="grid grid-cols-1 gap-1.5">
      {summary.about.length > 0 && <p>{summary.about.join(' · ')}</p>}
      {summary.sections.map(({ areas, count, groups, id, isKnown, isOpenAtFirst, label }) => (
        <FoldSection
          key={id}
          label={label}
          icon={isKnown && <KnownIcon />}
          count={count}
          isOpenAtFirst={isOpenAtFirst}
          preview={[...groups.map((group) => group.label), ...areas.map(({ name }) => name)]}
        >
          <Chips areas={areas} />
          {groups.length > 0 && (
            <div className="mt-1 border-s border-line ps-3">
              {groups.map((group) => (
                <FoldSection
                  key={group.id}
                  label={group.label}
                  icon={group.isKnown && <KnownIcon />}
                  isOpenAtFirst={group.areas.length + 1 < FEW}
                >
                  <Chips areas={group.areas} />
                </FoldSection>
              ))}
            </div>
          )}
        </FoldSection>
      ))}
    </div>
  );
}

function Chips({ areas }: { readonly areas: readonly SummaryArea[] }) {
  const { formatMessage } = useAppIntl();
  if (areas.length === 0) return null;
  return (
    <ul className="flex flex-wrap gap-1">
      {areas.map(({ emoji, id, isKnown, isLearning, isVerified, name }) => (
        <li key={id} className="flex max-w-full">
          <Pill className={cn('min-w-0', isLearning && 'border border-dashed border-input')}>
            {emoji && <span aria-hidden>{emoji}</span>}
            {isKnown && <KnownIcon />}
            {isVerified && (
              <span role="img" aria-label={formatMessage(AREAS_MESSAGES.verified)} className="flex-none">
                <Check aria-hidden className="size-3.5 text-success" />
              </span>
            )}
            <span className="truncate">{name}</span>
            {isLearning && <span className="text-muted-foreground">{formatMessage(AREAS_MESSAGES.learning)}</span>}
          </Pill>
        </li>
      ))}
    </ul>
  );
}
