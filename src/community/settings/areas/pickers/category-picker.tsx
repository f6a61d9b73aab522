import { useState } from 'react';
import { groupBy } from '#src/core/group-by.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SearchField } from '#src/shell/ui/inputs/search-field.tsx';
import { pickLocalizedText } from '#src/community/admin/metadata/localized-texts.ts';
import { AREAS_MESSAGES } from '../areas-messages.ts';
import { matchesSearch } from '../catalog/catalog-queries.ts';
import type { AreaCategory, AreasCatalog, CatalogArea } from '../catalog/types.ts';
import { areaStateOf, cycleAreaState, isInCategory } from '../facets/member-facets.ts';
import { FoldSection } from '../fold-section.tsx';
import { AreaCard, AreaCardGrid, type FacetsProps, KnownStar } from './area-options.tsx';

interface CategoryPickerProps extends FacetsProps {
  readonly catalog: AreasCatalog;
  readonly category: AreaCategory;
}

/** Each click on an area selects its next state. */
export function CategoryPicker({ catalog, category, facets, onChange }: CategoryPickerProps) {
  const { formatMessage, locale } = useAppIntl();
  const [search, setSearch] = useState('');
  const isSearching = search.trim() !== '';
  const found = catalog.areas.filter((area) => area.category === category.id && matchesSearch(area, search));
  const nameAbove = ({ group, parent }: CatalogArea): string | undefined => {
    const above = catalog.byId.get(parent ?? '') ?? catalog.groups.find(({ id }) => id === group);
    return above && pickLocalizedText(above.names, locale);
  };
  const cards = (areas: readonly CatalogArea[]) => (
    <AreaCardGrid>
      {areas.map((area) => {
        const isOn = isInCategory(facets, area, category);
        const state = category.aboutField ? undefined : areaStateOf(facets, area, category);
        return (
          <AreaCard
            key={area.id}
            area={area}
            isOn={isOn}
            state={state && pickLocalizedText(state.names, locale)}
            star={isOn && category.competence && !category.aboutField && <KnownStar {...{ area, facets, onChange }} />}
            onToggle={() => onChange(cycleAreaState(facets, area, category))}
          />
        );
      })}
    </AreaCardGrid>
  );
  return (
    <div className="grid gap-2">
      <SearchField placeholder={formatMessage(AREAS_MESSAGES.search)} value={search} onChange={setSearch} />
      {[...groupBy(found, nameAbove)].map(([name, areas]) =>
        name === undefined ? (
          <div key="">{cards(areas)}</div>
        ) : (
          <FoldSection key={name} label={name} isOpenAtFirst={false} isHeldOpen={isSearching}>
            {cards(areas)}
          </FoldSection>
        ),
      )}
    </div>
  );
}
