import type { LocalizedTexts } from '#src/community/admin/metadata/localized-texts.ts';

/** Disciplines belong to a direction. In communities with their own categories, the kind is hardly used. */
export const AREA_KINDS = ['direction', 'discipline', 'leisure', 'game', 'language'] as const;
export type AreaKind = (typeof AREA_KINDS)[number];

/** Personal details that a category can represent instead of areas. */
export const ABOUT_FIELDS = ['gender', 'age'] as const;
export type AboutField = (typeof ABOUT_FIELDS)[number];

/** A subject that members can be interested in or know. */
export interface CatalogArea {
  readonly id: string;
  readonly kind: AreaKind;
  readonly names: LocalizedTexts;
  /** Whether members can mark it as known. */
  readonly competence: boolean;
  readonly category?: string | undefined;
  /** The gender or age that it represents, in a category for those. */
  readonly aboutValue?: string | undefined;
  readonly description?: LocalizedTexts | undefined;
  readonly parent?: string | undefined;
  readonly group?: string | undefined;
  /** Language code, for languages. */
  readonly code?: string | undefined;
  readonly emoji?: string | undefined;
  /** Alternative names for the search. */
  readonly aliases?: readonly string[] | undefined;
}

/** The section of the profile for areas in a given state. */
export const PLACEMENTS = ['interests', 'competencies', 'hidden'] as const;
export type Placement = (typeof PLACEMENTS)[number];

export interface AreaState {
  readonly id: string;
  readonly names: LocalizedTexts;
  readonly placement: Placement;
  /** Also applies to members who chose the area before there were states. */
  readonly legacyRel?: 'interest' | 'competence' | undefined;
}

export interface AreaCategory {
  readonly id: string;
  readonly names: LocalizedTexts;
  readonly states: readonly AreaState[];
  /** Whether members can mark areas as known with a star. */
  readonly competence: boolean;
  readonly aboutField?: AboutField | undefined;
}

/** A group of disciplines that are offered together. */
export interface AreaGroup {
  readonly id: string;
  readonly names: LocalizedTexts;
  /** Ids of areas. The group is offered to members who have chosen one of them. */
  readonly directions: readonly string[];
}

/** The part of the catalog that staff edit. */
export interface CatalogContent {
  /** If omitted, areas are grouped by kind. */
  readonly categories?: readonly AreaCategory[] | undefined;
  readonly groups: readonly AreaGroup[];
  readonly areas: readonly CatalogArea[];
  /** The stored JSON, including unknown fields. */
  readonly raw?: Readonly<Record<string, unknown>> | undefined;
}

export interface AreasCatalog extends CatalogContent {
  readonly byId: ReadonlyMap<string, CatalogArea>;
}
