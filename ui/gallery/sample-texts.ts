/** Longer than any room for it, and without a place to break. */
export const longName = 'database-replica-03.production.eu-central-1.compute.example.internal';

export const longText =
  'The server has closed the connection before the login was complete. This may be caused by too many attempts, by a rule of its firewall, or by a proxy in between that does not know the protocol.';
