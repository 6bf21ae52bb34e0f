/*
 * Checks that a failed download is still reported through `showError` once the file cards that
 * started it are unmounted.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import type { MessageAttachment } from '../content/register-encrypted-attachment';
import { AttachmentFileCards } from './attachment-file-cards';
import { type MediaServices, MediaServicesContext } from './media-services';

afterEach(cleanup);

test('a download that fails after its chat was left is reported in the window', async () => {
  // Replaced by the promise's own `reject` when `save` is called, so the test decides when the
  // download fails.
  let fail = (_error: Error) => {};
  const save = () => new Promise<boolean>((_resolve, reject) => (fail = reject));
  const showError = vi.fn();
  const file = { id: 'f', url: '/attachments/f', originalName: 'отчёт.pdf', size: 5 } as MessageAttachment;
  const { unmount } = render(
    <MediaServicesContext value={{ save, showError } as unknown as MediaServices}>
      <AttachmentFileCards attachments={[file]} messageId="m" own={false} />
    </MediaServicesContext>,
  );
  fireEvent.click(screen.getByRole('button', { name: 'Скачать отчёт.pdf' }));
  // This has to come before the failure: `showError` is reached only if `isLeft()` is true when
  // the download rejects.
  unmount();
  fail(new Error('Attachment download 502'));
  await vi.waitFor(() => expect(showError.mock.calls[0]?.[0]).toMatch(/^Не удалось скачать файл/), 2_000);
});
