import { isEncryptedImageRef } from '#src/community/protocol/editions/community-metadata.ts';
import { useDecryptedImage } from '#src/media/encrypted/use-decrypted-image.ts';
import { ChannelAvatar } from '#src/chat/timeline/room/chat-header.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';

/** The community's own picture, and the program's until it is there. */
export function CommunityAvatar() {
  const { control, name } = useCommunityPage();
  const icon = control?.metadata?.icon;
  const picture = useDecryptedImage(isEncryptedImageRef(icon) ? icon : undefined);
  return <ChannelAvatar src={picture ?? '/logo.svg'} name={name} />;
}
