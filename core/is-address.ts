/** Whether the text can be a domain or an IP address: no command, no link, and neither user nor port beside it. */
export const isAddress = (text: string): boolean =>
  /^[^\s/@]+$/.test(text.trim()) && text.split(':').length !== 2 && !text.includes(']:');
