import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { pickLocalizedText } from '#src/community/admin/metadata/localized-texts.ts';
import { AREAS_MESSAGES } from '../areas-messages.ts';
import type { AreaCategory, AreaKind, AreasCatalog } from '../catalog/types.ts';

/** A question that members can answer. */
export type FacetSection = 'about' | AreaKind | AreaCategory;

export const KIND_NAMES: Readonly<Record<AreaKind, MessageDescriptor>> = {
  direction: AREAS_MESSAGES.directions,
  discipline: AREAS_MESSAGES.disciplines,
  leisure: AREAS_MESSAGES.leisure,
  game: AREAS_MESSAGES.games,
  language: AREAS_MESSAGES.languages,
};

/** Whether the section has any options. */
export const offersChoice = ({ areas }: AreasCatalog, section: FacetSection): boolean =>
  section === 'about' ||
  areas.some(({ category, kind }) => (typeof section === 'string' ? kind === section : category === section.id));

export const keyOfSection = (section: FacetSection): string => (typeof section === 'string' ? section : section.id);

export function useSectionName(): (section: FacetSection) => string {
  const { formatMessage, locale } = useAppIntl();
  return (section) => {
    if (section === 'about') return formatMessage(AREAS_MESSAGES.about);
    return typeof section === 'string' ? formatMessage(KIND_NAMES[section]) : pickLocalizedText(section.names, locale);
  };
}
