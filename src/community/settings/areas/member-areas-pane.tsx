import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Card } from '#src/shell/ui/card.tsx';
import { ScrollArea } from '#src/shell/ui/panes/scroll-area.tsx';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { AREAS_MESSAGES } from './areas-messages.ts';
import { AREA_KINDS } from './catalog/types.ts';
import { useFacetSaving } from './facets/use-facet-saving.ts';
import { useMemberAreas } from './facets/use-member-areas.ts';
import { FacetPicker } from './pickers/facet-picker.tsx';
import { type FacetSection, keyOfSection, offersChoice, useSectionName } from './pickers/facet-sections.ts';
import { MemberAreasSummary, type MemberAreasSummaryProps } from './summary/member-areas-summary.tsx';

/** Where members select their interests and knowledge. Each change is saved automatically. */
export function MemberAreasPane() {
  const { formatMessage } = useAppIntl();
  const { community, me } = useCommunityPage();
  const areas = useMemberAreas(community, true);
  const { catalog, hasFailed, isReady } = areas;
  const { change, facets } = useFacetSaving(areas);
  const nameOf = useSectionName();
  const sections: readonly FacetSection[] = catalog.categories ?? ['about', ...AREA_KINDS];
  return (
    <ScrollArea aria-label={formatMessage(AREAS_MESSAGES.profile)} className="@container min-h-0 flex-1 p-4 swipes:p-3">
      <div className="grid max-w-5xl items-start gap-6 @3xl:grid-cols-[1fr_18rem]">
        <div className="grid min-w-0 gap-7">
          {hasFailed && <ErrorLine>{formatMessage(AREAS_MESSAGES.loadFailed)}</ErrorLine>}
          {!isReady && ['a', 'b', 'c'].map((key) => <Skeleton key={key} className="h-32 rounded-sm" />)}
          {/* Without the community's catalog, the categories aren't known. */}
          {isReady &&
            !hasFailed &&
            sections
              .filter((section) => offersChoice(catalog, section))
              .map((section) => (
                <section key={keyOfSection(section)} aria-label={nameOf(section)} className="grid min-w-0 gap-2.5">
                  <h2 className="caps">{nameOf(section)}</h2>
                  <FacetPicker {...{ catalog, section, facets }} onChange={change} />
                </section>
              ))}
        </div>
        {isReady && me && <MemberAreasCard pubkey={me} facets={facets} catalog={catalog} />}
      </div>
    </ScrollArea>
  );
}

/** A preview of the profile, shown if there is room beside the choices. */
function MemberAreasCard({ pubkey, ...summary }: MemberAreasSummaryProps & { readonly pubkey: Pubkey }) {
  const name = useDisplayName(pubkey, useAuthor(pubkey).data?.metadata);
  return (
    <Card className="sticky top-0 hidden p-4 @3xl:grid @3xl:gap-3">
      <div className="flex items-center gap-2.5">
        <PersonAvatar pubkey={pubkey} className="size-10" />
        <span className="name truncate">{name}</span>
      </div>
      <MemberAreasSummary {...summary} />
    </Card>
  );
}
