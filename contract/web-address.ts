const sign = String.raw`[\p{L}\p{M}\p{N}\-._~:/?#[\]@!$&+,;=%]`;
const lastSign = String.raw`[\p{L}\p{M}\p{N}\-_~/#@$&+=%]`;
/** These have no blank before a sentence goes on: "https://a.example/docs查看", but "https://a.example/wiki/中国". */
const isInside = String.raw`(?!(?<=[a-z\d])[\p{sc=Han}\p{sc=Hiragana}\p{sc=Katakana}\p{sc=Hangul}])`;
const brackets = String.raw`\(${sign}*\)`;

/** A web address in a text. The marks behind it belong to the sentence, and so do all signs that only other languages have. */
export const webAddress = new RegExp(
  `https?://(?:${isInside}${sign}|${brackets})*(?:${isInside}${lastSign}|${brackets})`,
  'iu',
);
