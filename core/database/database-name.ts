export const databaseName = 'velmora-v1.db';

/** Of what the file holds. A later one is left alone. */
export const databaseVersion = 6;
