// Letters of other scripts that people read as Latin ones, behind the one that they are taken for.
const LOOKALIKES = `aаɑαᴀАΑᎪꓮ bьƄʙВΒᏴꓐ cсςᴄСᏟꓚ dԁɗᴅᎠꓓ eеҽєεᴇЕΕᎬꓰ fꞙƒꜰϜꓝ gɡցɢԌᏀꓖ hһհʜНΗᎻꓧ iіıɩιɪӀІΙᎥꓲ jјϳᴊЈᎫꓙ kкκᴋКΚᏦꓗ
  lӏǀʟᏞꓡ mмᴍМΜᎷꓟ nոпηɴΝꓠ oоοσօᴏОΟՕꓳ pрρᴘРΡᏢꓑ qԛգԚ rгᴦʀᎡᏒꓣ sѕꜱЅՏᏚꓢ tтτᴛТΤᎢꓔ uսυᴜՍꓴ vѵνᴠѴᏙꓦ wԝѡωᴡԜᎳꓪ xхχХΧꓫ yуγүʏУΥҮꓬ
  zᴢΖᏃꓜ`;

const LATIN: ReadonlyMap<string, string> = new Map(
  LOOKALIKES.split(/\s+/).flatMap((group) => {
    const [latin = '', ...others] = group;
    return others.map((other) => [other, latin] as const);
  }),
);

/** The text as it reads at a glance: in plain Latin letters wherever others look like them. */
export const readAsLatin = (text: string): string =>
  Array.from(text.normalize('NFKD').replace(/\p{M}/gu, ''), (letter) => LATIN.get(letter) ?? letter).join('');
