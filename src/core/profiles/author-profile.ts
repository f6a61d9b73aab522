import * as z from 'zod/mini';
import { catch as withFallback } from 'zod/mini';
import type { Rumor } from '../contracts/events.ts';
import { profileImageImeta, type ImetaInfo } from './imeta.ts';
import { parseNip05 } from './nip05.ts';

const dropped = <Schema extends z.ZodMiniType>(schema: Schema) => withFallback(z.optional(schema), undefined);
const text = dropped(z.string());
const address = dropped(z.string().check(z.refine((value) => parseNip05(value) !== undefined)));

const json = z.pipe(
  z.string(),
  z.transform((content, { issues }): unknown => {
    try {
      return JSON.parse(content);
    } catch {
      issues.push({ code: 'custom', message: 'Expected JSON', input: content });
      return z.NEVER;
    }
  }),
);

/**
 * The content of a kind 0 event. Known fields that are not what they should be are left out; others, such as the shape
 * of the picture, stay as their author wrote them.
 */
export const profileMetadataSchema = z.pipe(
  json,
  z.looseObject({
    name: text,
    display_name: text,
    about: text,
    picture: text,
    banner: text,
    website: text,
    nip05: address,
    lud06: text,
    lud16: text,
    bot: dropped(z.boolean()),
  }),
);

export type ProfileMetadata = z.infer<typeof profileMetadataSchema>;

/** What is known about a person; empty when that is nothing. */
export interface AuthorProfile {
  readonly metadata?: ProfileMetadata;
  /** The kind 0 event that it comes from. */
  readonly event?: Rumor;
  readonly imeta?: { readonly picture?: ImetaInfo; readonly banner?: ImetaInfo };
}

export function parseAuthorEvent(event: Rumor): AuthorProfile {
  const { data: metadata } = profileMetadataSchema.safeParse(event.content);
  return metadata ? { metadata, event, imeta: profileImageImeta(event.tags, metadata) } : { event };
}
