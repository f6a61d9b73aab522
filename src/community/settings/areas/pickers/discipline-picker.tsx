import { useState } from 'react';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SearchField } from '#src/shell/ui/inputs/search-field.tsx';
import { pickLocalizedText } from '#src/community/admin/metadata/localized-texts.ts';
import { AREAS_MESSAGES } from '../areas-messages.ts';
import { areasOfKind, groupsForDirections, matchesSearch } from '../catalog/catalog-queries.ts';
import type { AreaGroup, AreasCatalog } from '../catalog/types.ts';
import { isChosen } from '../facets/member-facets.ts';
import { FoldSection } from '../fold-section.tsx';
import { AreaChips, type FacetsProps } from './area-options.tsx';

interface DisciplinePickerProps extends FacetsProps {
  readonly catalog: AreasCatalog;
  /** Ids of directions. If set, only their disciplines are offered. */
  readonly only?: readonly string[];
}

/** Disciplines of the member's directions come first. */
export function DisciplinePicker({ catalog, facets, onChange, only = [] }: DisciplinePickerProps) {
  const { formatMessage, locale } = useAppIntl();
  const [search, setSearch] = useState('');
  const isSearching = search.trim() !== '';
  const isNear = ({ directions }: AreaGroup) => directions.some((id) => isChosen(facets, id));
  const groups = groupsForDirections(catalog, only.length > 0 ? only : undefined);
  const sorted = [...groups.filter(isNear), ...groups.filter((group) => !isNear(group))];
  return (
    <div className="grid gap-2">
      <SearchField placeholder={formatMessage(AREAS_MESSAGES.search)} value={search} onChange={setSearch} />
      {sorted.map((group) => {
        const disciplines = areasOfKind(catalog, 'discipline').filter((area) => area.group === group.id);
        const found = disciplines.filter((area) => matchesSearch(area, search));
        const count = disciplines.filter(({ id }) => isChosen(facets, id)).length;
        return (
          found.length > 0 && (
            <FoldSection
              key={group.id}
              label={pickLocalizedText(group.names, locale)}
              count={count}
              isHeldOpen={isSearching}
              isOpenAtFirst={only.length > 0 || count > 0 || isNear(group)}
            >
              <AreaChips areas={found} facets={facets} onChange={onChange} />
            </FoldSection>
          )
        );
      })}
    </div>
  );
}
