import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import { ChooseButton } from '#src/community/features/choosing/choose-button.tsx';
import { TopicMenu } from '#src/community/features/topics/topic-menu.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { usePageParts } from '#src/community/view/panes/page-parts.ts';
import { PinsButton } from '../pins/pins-toggle.tsx';
import { SearchTools } from '../search/search-tools.tsx';
import { useOpenSearch } from '../search/use-open-search.ts';

/** The buttons in a channel's header, next to its menu. */
export function ChannelButtons() {
  const { view } = useCommunityPage();
  const { buttons } = usePageParts().channels;
  const search = useOpenSearch();
  if (view !== 'channel') return <ChooseButton />;
  return (
    <>
      <ChooseButton />
      <TopicMenu />
      {Object.entries(buttons).map(([name, Button]) => (
        <SeldomPart key={name}>
          <Button />
        </SeldomPart>
      ))}
      {search && (
        <>
          <SearchTools {...search} />
          <PinsButton />
        </>
      )}
    </>
  );
}
