/**
 * What a page's build gives the markdown parser in place of the packages `mdurl` and `punycode.js`, with which
 * it would rewrite addresses. Ours leaves them as they are written (`parse-markdown.ts`), and has no use for either.
 */
const asWritten = (address: string) => address;

export { asWritten as decode, asWritten as encode, asWritten as format, asWritten as parse };

// biome-ignore lint/style/noDefaultExport: `punycode.js` has one.
export default { toASCII: asWritten, toUnicode: asWritten };
