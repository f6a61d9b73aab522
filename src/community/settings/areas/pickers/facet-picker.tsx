import { areasOfKind } from '../catalog/catalog-queries.ts';
import type { AreasCatalog } from '../catalog/types.ts';
import { AboutPicker } from './about-picker.tsx';
import { AreaCards, AreaChips, type FacetsProps, LanguageChips } from './area-options.tsx';
import { CategoryPicker } from './category-picker.tsx';
import { DisciplinePicker } from './discipline-picker.tsx';
import type { FacetSection } from './facet-sections.ts';

interface FacetPickerProps extends FacetsProps {
  readonly section: FacetSection;
  readonly catalog: AreasCatalog;
  /** Ids of directions. If set, only their disciplines are offered. */
  readonly only?: readonly string[];
}

const OPTIONS = { direction: AreaCards, leisure: AreaCards, game: AreaChips, language: LanguageChips } as const;

/** The options of one section. */
export function FacetPicker({ catalog, only = [], section, ...props }: FacetPickerProps) {
  if (typeof section !== 'string') return <CategoryPicker catalog={catalog} category={section} {...props} />;
  if (section === 'about') return <AboutPicker {...props} />;
  if (section === 'discipline') return <DisciplinePicker catalog={catalog} only={only} {...props} />;
  const Options = OPTIONS[section];
  return <Options areas={areasOfKind(catalog, section)} {...props} />;
}
