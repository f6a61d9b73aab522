import type { LocalizedTexts } from '#src/community/admin/metadata/localized-texts.ts';

/** A discipline belongs to a direction. Where a community has categories of its own, kinds mean little. */
export const AREA_KINDS = ['direction', 'discipline', 'leisure', 'game', 'language'] as const;
export type AreaKind = (typeof AREA_KINDS)[number];

/** What a category can stand for in place of areas. */
export const ABOUT_FIELDS = ['gender', 'age'] as const;
export type AboutField = (typeof ABOUT_FIELDS)[number];

/** Something that members take an interest in, or know. */
export interface CatalogArea {
  readonly id: string;
  readonly kind: AreaKind;
  readonly names: LocalizedTexts;
  /** Members can say that they know it. */
  readonly competence: boolean;
  readonly category?: string | undefined;
  /** What it stands for in a category of genders or ages. */
  readonly aboutValue?: string | undefined;
  readonly description?: LocalizedTexts | undefined;
  readonly parent?: string | undefined;
  readonly group?: string | undefined;
  /** Of a language. */
  readonly code?: string | undefined;
  readonly emoji?: string | undefined;
  /** It is found by them too. */
  readonly aliases?: readonly string[] | undefined;
}

/** Where areas in a state stand in a member's profile. */
export const PLACEMENTS = ['interests', 'competencies', 'hidden'] as const;
export type Placement = (typeof PLACEMENTS)[number];

export interface AreaState {
  readonly id: string;
  readonly names: LocalizedTexts;
  readonly placement: Placement;
  /** The state of those who have chosen the area while there were no states. */
  readonly legacyRel?: 'interest' | 'competence' | undefined;
}

export interface AreaCategory {
  readonly id: string;
  readonly names: LocalizedTexts;
  readonly states: readonly AreaState[];
  /** Members can mark what they know with a star. */
  readonly competence: boolean;
  readonly aboutField?: AboutField | undefined;
}

/** Disciplines that are offered together. */
export interface AreaGroup {
  readonly id: string;
  readonly names: LocalizedTexts;
  /** Areas: whoever has chosen one is offered the group. */
  readonly directions: readonly string[];
}

/** What staff have written down. */
export interface CatalogContent {
  /** Absent where the kinds take their place. */
  readonly categories?: readonly AreaCategory[] | undefined;
  readonly groups: readonly AreaGroup[];
  readonly areas: readonly CatalogArea[];
  /** As it was stored, with what this version doesn't know. */
  readonly raw?: Readonly<Record<string, unknown>> | undefined;
}

export interface AreasCatalog extends CatalogContent {
  readonly byId: ReadonlyMap<string, CatalogArea>;
}
