/** The page's storage for one of its users, who must not clear what belongs to all. */
export const guardedLocalStorage: Storage = {
  get length() {
    return localStorage.length;
  },
  key: (index) => localStorage.key(index),
  getItem: (key) => localStorage.getItem(key),
  setItem: (key, value) => localStorage.setItem(key, value),
  removeItem: (key) => localStorage.removeItem(key),
  clear() {
    throw new Error('Global storage clearing is not permitted');
  },
};
