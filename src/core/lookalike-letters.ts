// Homoglyphs: each group begins with a Latin letter, followed by letters of other scripts that look like it.
const LOOKALIKES = `aаɑαᴀАΑᎪꓮ bьƄʙВΒᏴꓐ cсςᴄСᏟꓚ dԁɗᴅᎠꓓ eеҽєεᴇЕΕᎬꓰ fꞙƒꜰϜꓝ gɡցɢԌᏀꓖ hһհʜНΗᎻꓧ iіıɩιɪӀІΙᎥꓲ jјϳᴊЈᎫꓙ kкκᴋКΚᏦꓗ
  lӏǀʟᏞꓡ mмᴍМΜᎷꓟ nոпηɴΝꓠ oоοσօᴏОΟՕꓳ pрρᴘРΡᏢꓑ qԛգԚ rгᴦʀᎡᏒꓣ sѕꜱЅՏᏚꓢ tтτᴛТΤᎢꓔ uսυᴜՍꓴ vѵνᴠѴᏙꓦ wԝѡωᴡԜᎳꓪ xхχХΧꓫ yуγүʏУΥҮꓬ
  zᴢΖᏃꓜ`;

const LATIN: ReadonlyMap<string, string> = new Map(
  LOOKALIKES.split(/\s+/).flatMap((group) => {
    const [latin = '', ...others] = group;
    return others.map((other) => [other, latin] as const);
  }),
);

/** Replaces homoglyphs by Latin letters, to compare texts by how they look. */
export const readAsLatin = (text: string): string =>
  Array.from(text.normalize('NFKD').replace(/\p{M}/gu, ''), (letter) => LATIN.get(letter) ?? letter).join('');
