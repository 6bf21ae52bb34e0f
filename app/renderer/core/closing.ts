const tasks = new Set<() => Promise<unknown>>();

/** Runs the task when the application closes, which waits for it a moment. Returns a function that takes it back. */
export function beforeClosing(task: () => Promise<unknown>): () => void {
  tasks.add(task);
  return () => tasks.delete(task);
}

export async function finishBeforeClosing(): Promise<void> {
  await Promise.allSettled([...tasks].map((task) => task()));
}
