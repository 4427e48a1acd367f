/** About four letters of a European language, or a little more than one Chinese character. */
export const countTokens = (text: string): number => Math.ceil(Buffer.byteLength(text) / 4);
