import { Input, Textarea } from '#src/shell/ui/inputs/input.tsx';
import type { LocalizedTexts } from '#src/community/admin/metadata/localized-texts.ts';
import { clipToBytes } from '#src/community/protocol/invites/clip-to-bytes.ts';
import { AREA_DESCRIPTION_MAX_BYTES, AREA_NAME_MAX_BYTES } from '../catalog/parse-catalog.ts';

interface TextByLanguageProps {
  readonly label: string;
  readonly language: string;
  readonly texts: LocalizedTexts | undefined;
  readonly onChange: (texts: LocalizedTexts) => void;
}

/** A name in one language. Limited in bytes, like the validation when reading. */
export const NameField = ({ label, language, onChange, texts = {} }: TextByLanguageProps) => (
  <Input
    lang={language}
    autoComplete="off"
    aria-label={label}
    placeholder={Object.values(texts).find(Boolean) ?? label}
    maxLength={100}
    value={texts[language] ?? ''}
    onChange={({ currentTarget: { value } }) =>
      onChange({ ...texts, [language]: clipToBytes(value, AREA_NAME_MAX_BYTES) })
    }
  />
);

export const DescriptionField = ({ label, language, onChange, texts = {} }: TextByLanguageProps) => (
  <Textarea
    lang={language}
    aria-label={label}
    placeholder={label}
    maxLength={500}
    value={texts[language] ?? ''}
    onChange={({ currentTarget: { value } }) =>
      onChange({ ...texts, [language]: clipToBytes(value, AREA_DESCRIPTION_MAX_BYTES) })
    }
  />
);
