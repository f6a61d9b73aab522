import { Star } from 'lucide-react';
import type { ReactNode } from 'react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { pickLocalizedText } from '#src/community/admin/metadata/localized-texts.ts';
import { AREAS_MESSAGES } from '../areas-messages.ts';
import { areaName } from '../catalog/catalog-queries.ts';
import type { CatalogArea } from '../catalog/types.ts';
import {
  cycleLanguage,
  isChosen,
  type MemberFacets,
  toggleCompetence,
  toggleInterest,
} from '../facets/member-facets.ts';

export interface FacetsProps {
  readonly facets: MemberFacets;
  readonly onChange: (facets: MemberFacets) => void;
}

interface AreasProps extends FacetsProps {
  readonly areas: readonly CatalogArea[];
}

const choiceClass = (isOn: boolean) =>
  cn('flex border transition-colors', isOn ? 'border-primary bg-primary/10' : 'border-line bg-wash hover:border-input');

/** Marks an area as known. */
function StarToggle({ isOn, onToggle }: { readonly isOn: boolean; readonly onToggle: () => void }) {
  const { formatMessage } = useAppIntl();
  return (
    <IconButton
      label={formatMessage(AREAS_MESSAGES.iKnow)}
      aria-pressed={isOn}
      className="rounded-full"
      onClick={onToggle}
    >
      <Star className={cn('size-4', isOn && 'fill-current text-primary')} />
    </IconButton>
  );
}

interface AreaCardProps {
  readonly area: CatalogArea;
  readonly isOn: boolean;
  /** The name of the selected state. */
  readonly state?: string | undefined;
  readonly star: ReactNode;
  readonly onToggle: () => void;
}

export const AreaCardGrid = ({ children }: { readonly children: ReactNode }) => (
  <ul className="grid gap-2 [grid-template-columns:repeat(auto-fill,minmax(min(14rem,100%),1fr))]">{children}</ul>
);

export function AreaCard({ area, isOn, onToggle, star, state }: AreaCardProps) {
  const { locale } = useAppIntl();
  const description = pickLocalizedText(area.description, locale);
  return (
    <li className={cn('items-start rounded-sm', choiceClass(isOn))}>
      <button
        type="button"
        aria-pressed={isOn}
        className="flex min-h-11 min-w-0 flex-1 items-start gap-2.5 self-stretch p-2.5 text-start"
        onClick={onToggle}
      >
        {area.emoji && (
          <span aria-hidden className="text-lg leading-6">
            {area.emoji}
          </span>
        )}
        <span className="grid min-w-0">
          <span className="font-medium wrap-anywhere">{areaName(area, locale)}</span>
          {description && <span className="line-clamp-2 text-sm text-muted-foreground">{description}</span>}
          {state && <span className="text-sm text-primary">{state}</span>}
        </span>
      </button>
      {star && <span className="flex-none p-1.5">{star}</span>}
    </li>
  );
}

/** For members who have selected the area and can mark it as known. */
export function KnownStar({ area, facets, onChange }: FacetsProps & { readonly area: CatalogArea }) {
  const toggle = () => onChange(toggleCompetence(facets, area.id));
  return <StarToggle isOn={facets.competence.has(area.id)} onToggle={toggle} />;
}

export const AreaCards = ({ areas, facets, onChange }: AreasProps) => (
  <AreaCardGrid>
    {areas.map((area) => {
      const isOn = isChosen(facets, area.id);
      const star = isOn && area.competence && <KnownStar {...{ area, facets, onChange }} />;
      const toggle = () => onChange(toggleInterest(facets, area.id));
      return <AreaCard key={area.id} {...{ area, isOn, star }} onToggle={toggle} />;
    })}
  </AreaCardGrid>
);

/** Like `AreaCards`, but compact. */
export function AreaChips({ areas, facets, onChange }: AreasProps) {
  const { locale } = useAppIntl();
  return (
    <ul className="flex flex-wrap gap-1.5">
      {areas.map((area) => {
        const isOn = isChosen(facets, area.id);
        return (
          <li key={area.id} className={cn('max-w-full items-center rounded-full', choiceClass(isOn))}>
            <button
              type="button"
              aria-pressed={isOn}
              className="flex min-h-8 min-w-0 items-center gap-1.5 px-3 py-1 text-start touch:min-h-11"
              onClick={() => onChange(toggleInterest(facets, area.id))}
            >
              {area.emoji && <span aria-hidden>{area.emoji}</span>}
              <span className="wrap-anywhere">{areaName(area, locale)}</span>
            </button>
            {isOn && area.competence && <KnownStar {...{ area, facets, onChange }} />}
          </li>
        );
      })}
    </ul>
  );
}

export function LanguageChips({ areas, facets, onChange }: AreasProps) {
  const { formatMessage, locale } = useAppIntl();
  return (
    <ul className="flex flex-wrap gap-1.5">
      {areas.map((area) => {
        const speaks = facets.competence.has(area.id);
        const isLearning = !speaks && facets.interest.has(area.id);
        const state = (speaks && AREAS_MESSAGES.speaks) || (isLearning && AREAS_MESSAGES.learning);
        return (
          <li key={area.id} className="flex max-w-full">
            <button
              type="button"
              aria-pressed={state !== false}
              className={cn(
                'min-h-8 min-w-0 items-center gap-1.5 rounded-full px-3 py-1 text-start touch:min-h-11',
                choiceClass(state !== false),
                isLearning && 'border-dashed',
              )}
              onClick={() => onChange(cycleLanguage(facets, area.id))}
            >
              {area.emoji && <span aria-hidden>{area.emoji}</span>}
              <span className="wrap-anywhere">{areaName(area, locale)}</span>
              {state && <span className="text-sm text-muted-foreground">{formatMessage(state)}</span>}
            </button>
          </li>
        );
      })}
    </ul>
  );
}
