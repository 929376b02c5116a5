export type Folded = string & { readonly isFolded: true };

// Removes what nobody types into a search, such as accents: "kanal" finds "Kanäle", "o" finds "ø". Only Latin
// letters lose their marks: in other scripts the marks are letters, too.
export const folded = (text: string): Folded =>
  text
    .toLowerCase()
    .normalize('NFKD')
    .replace(/(?<=\p{Script=Latin})\p{M}+/gu, '')
    .replace(/[^\0-\x7f]/g, (letter) => plainLetters[letter] ?? letter)
    .normalize('NFC') as Folded;

// Replacements for special Latin letters. Unicode cannot split them into a plain letter and an accent.
const plainLetters: Record<string, string> = {
  ß: 'ss',
  æ: 'ae',
  œ: 'oe',
  ø: 'o',
  ł: 'l',
  đ: 'd',
  ð: 'd',
  þ: 'th',
  ħ: 'h',
  ŧ: 't',
  ı: 'i',
};

// Returns a function that tells whether a text contains all words of the search, in any order.
export function searchFor(search: string): (text: Folded) => boolean {
  const words = folded(search).split(/\s+/).filter(Boolean);
  return (text) => words.every((word) => text.includes(word));
}
