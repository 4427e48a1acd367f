export const databaseName = 'velmora-v1.db';
