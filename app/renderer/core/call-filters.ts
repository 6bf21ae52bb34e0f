/** True for an id that comes for the first time. */
export function addIfAbsent<Id>(known: Set<Id>, id: Id): boolean {
  if (known.has(id)) return false;
  known.add(id);
  return true;
}

/** Passes on only what differs from the last value; what can't be compared always goes through. */
export function dedupeJsonUpdates<Value>(callback: (value: Value) => void): (value: Value) => void {
  let last: string | undefined;
  return (value) => {
    let text: string | undefined;
    try {
      text = JSON.stringify(value);
    } catch {
      // Cycles, for one.
    }
    if (text !== undefined && text === last) return;
    last = text;
    callback(value);
  };
}
