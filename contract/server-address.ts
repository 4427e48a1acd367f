/** An IPv6 address may come with its brackets or without: in front of a port it has them. */
export const joinAddress = (host: string, port: number | string): string =>
  `${host.includes(':') && !host.startsWith('[') ? `[${host}]` : host}:${port}`;

/** As the system wants it. */
export const withoutBrackets = (host: string): string => host.replace(/^\[(.*)\]$/, '$1');
