'use no memo';

import { useState } from 'react';
import { cn } from '#src/shell/ui/cn.ts';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import { characterTarget, shownCardHeight } from '../../quotes/card-place.ts';
import { ContentImage, type ContentImageProps } from './content-image.tsx';

const CharacterCardRow = lazyPart(
  'page',
  async () => (await import('../../cards/character/character-card-row.tsx')).CharacterCardRow,
);

/** PNG files can contain a role-play character. */
export function PngImage(props: ContentImageProps) {
  const [isCharacter, setIsCharacter] = useState(false);
  const [isOpen, setIsOpen] = useState(false);
  const height = shownCardHeight(characterTarget(props.image.url));
  const place = { className: cn('block', height !== undefined && 'my-1'), style: { height } };
  return (
    <>
      <ContentImage {...props} onActivate={isCharacter ? () => setIsOpen(true) : undefined} />
      <SeldomPart place={<span {...place} />}>
        <CharacterCardRow
          place={place}
          image={props.image}
          isOpen={isOpen}
          onOpenChange={setIsOpen}
          onFound={() => setIsCharacter(true)}
        />
      </SeldomPart>
    </>
  );
}
