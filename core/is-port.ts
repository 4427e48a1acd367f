/** Whether the text names a TCP port, in plain digits. */
export const isPort = (text: string): boolean =>
  /^\s*\d+\s*$/.test(text) && Number(text) >= 1 && Number(text) <= 65_535;
