/** Run in a page before its scripts, it counts there how often React draws, and the components that it calls again. */
export const COUNT_REDRAWS = `
  globalThis.commits = 0;
  globalThis.redrawn = 0;
  const visit = (fiber, before) => {
    if (fiber === before) return;
    if ([0, 1, 11, 14, 15].includes(fiber.tag) && fiber.flags & 1) redrawn += 1;
    if (before && fiber.child === before.child) return;
    for (let child = fiber.child; child; child = child.sibling) visit(child, child.alternate);
  };
  globalThis.__REACT_DEVTOOLS_GLOBAL_HOOK__ = {
    supportsFiber: true,
    inject: () => 1,
    onCommitFiberUnmount() {},
    onPostCommitFiberRoot() {},
    onCommitFiberRoot(_id, { current }) {
      commits += 1;
      visit(current, current.alternate);
    },
  };
  localStorage.setItem('nadri.microphone-onboarding.v1', JSON.stringify({ completed: true }));
`;
