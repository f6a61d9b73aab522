'use no memo';

import { useState } from 'react';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import { ContentImage, type ContentImageProps } from './content-image.tsx';

const CharacterCardRow = lazyPart(
  'page',
  async () => (await import('../../cards/character/character-card-row.tsx')).CharacterCardRow,
);

/** PNG files can contain a role-play character. */
export function PngImage(props: ContentImageProps) {
  const [isCharacter, setIsCharacter] = useState(false);
  const [isOpen, setIsOpen] = useState(false);
  return (
    <>
      <ContentImage {...props} onActivate={isCharacter ? () => setIsOpen(true) : undefined} />
      <SeldomPart>
        <CharacterCardRow
          image={props.image}
          isOpen={isOpen}
          onOpenChange={setIsOpen}
          onFound={() => setIsCharacter(true)}
        />
      </SeldomPart>
    </>
  );
}
