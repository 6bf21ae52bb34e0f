import { type IDBPDatabase, openDB } from 'idb';

/**
 * Opens the database once for everybody who asks. The connection is made again after a failure, and after the browser
 * or a newer page has closed it.
 */
export function sharedConnection<Schema>(
  name: string,
  version: number,
  upgrade: (database: IDBPDatabase<Schema>) => void,
): () => Promise<IDBPDatabase<Schema>> {
  let opened: Promise<IDBPDatabase<Schema>> | undefined;
  return () => {
    const forget = () => {
      if (opened === connection) opened = undefined;
    };
    if (opened) return opened;
    const connection: Promise<IDBPDatabase<Schema>> = openDB<Schema>(name, version, {
      upgrade,
      blocking: () => {
        forget();
        void connection.then((database) => database.close());
      },
      terminated: forget,
    });
    opened = connection;
    connection.catch(forget);
    return connection;
  };
}
