/*
 * Checks that an avatar whose picture failed to load shows no image at first and shows it after a
 * retry, using a fake `Image` that succeeds or fails by a flag.
 */
import { act, render, waitFor } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { retryAvatarPictures } from './avatar-picture';
import { UserAvatar } from './user-avatar';

afterEach(() => vi.unstubAllGlobals());

test('a picture that could not be loaded is there once the connection is back', async () => {
  let isConnected = false;
  vi.stubGlobal(
    'Image',
    class {
      onload = () => {};
      onerror = () => {};
      set src(_: string) {
        // The flag is read when the timer fires, so a load counts as offline or online by its end.
        setTimeout(() => (isConnected ? this.onload() : this.onerror()));
      }
    },
  );
  const { container } = render(<UserAvatar userId="anna" avatarUrl="/anna.png" label="Анна" />);
  await act(() => new Promise((resolve) => setTimeout(resolve, 20)));
  isConnected = true;
  expect(container.querySelector('img')).toBeNull();
  act(retryAvatarPictures);
  await waitFor(() => expect(container.querySelector('img')).not.toBeNull());
});
