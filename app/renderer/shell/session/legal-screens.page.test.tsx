/*
 * Checks the two screens that stand in for the workspace while consents are missing or unknown:
 * accepting, retrying, the wording of failures and a sign-out that does not succeed. The helper
 * open() renders the consent screen with a mocked client, whose answer each test sets before it
 * submits.
 */
import { ApiError, type LegalStatus } from '@nadri/api-client';
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';

vi.mock('../../core/page-services', () => ({ platformAdapter: { openExternal: vi.fn() } }));
const { LegalReconsentScreen, LegalStatusUnavailableScreen } = await import('./legal-screens');

afterEach(cleanup);

const allowed: LegalStatus = { canUseAuthenticatedRuntime: true, documents: [], missingRequiredCodes: [] };
/**
 * Three documents are listed but only two are missing, so privacy-policy must not get a checkbox.
 */
const status = {
  canUseAuthenticatedRuntime: false,
  documents: ['terms', 'privacy-policy', 'personal-data-consent'].map((code) => ({ code, title: code })),
  missingRequiredCodes: ['terms', 'personal-data-consent'],
} as LegalStatus;

function open(connectionNotice: string | null = null) {
  const acceptLegalDocuments = vi.fn<(codes: string[], requestId: string) => Promise<LegalStatus>>();
  const onAccepted = vi.fn();
  render(
    <LegalReconsentScreen
      client={{ acceptLegalDocuments }}
      status={status}
      connectionNotice={connectionNotice}
      onAccepted={onAccepted}
      onLogout={() => {}}
    />,
  );
  const confirm = screen.getByRole<HTMLButtonElement>('button', { name: 'Подтвердить и открыть Nadri' });
  return { acceptLegalDocuments, onAccepted, confirm };
}

test('all missing documents are accepted together, a retry under the same request id', async () => {
  const { acceptLegalDocuments, onAccepted, confirm } = open();
  const [terms, consent, ...others] = screen.getAllByRole('checkbox');
  expect(others).toEqual([]);
  fireEvent.click(terms!);
  // One of two boxes is not enough to enable the button.
  expect(confirm.disabled).toBe(true);
  fireEvent.click(consent!);

  // The first attempt fails and the second succeeds, which makes the second click a retry on the
  // same screen.
  acceptLegalDocuments.mockRejectedValueOnce(new Error()).mockResolvedValueOnce(allowed);
  fireEvent.click(confirm);
  await screen.findByText('Не удалось сохранить подтверждение. Повторите попытку.');
  fireEvent.click(confirm);
  await vi.waitFor(() => expect(onAccepted).toHaveBeenCalledWith(allowed));
  const [first, second] = acceptLegalDocuments.mock.calls;
  expect(first?.[0]).toEqual(['terms', 'personal-data-consent']);
  // Equal calls mean the same codes and also the same request id.
  expect(second).toEqual(first);
});

// A network error and a 502 are replaced by general sentences, while the message that comes with
// the 409 is shown as it is.
test.each([
  [new TypeError('Failed to fetch'), 'Нет соединения с сервером. Проверьте интернет и попробуйте ещё раз.'],
  [
    new ApiError('Request failed with status 502', 502),
    'Сервис временно недоступен. Попробуйте ещё раз позже.',
  ],
  [new ApiError('Документ заменён новым.', 409), 'Документ заменён новым.'],
])('a failure is shown in a sentence: %s', async (failure, text) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { acceptLegalDocuments, confirm } = open();
  for (const box of screen.getAllByRole('checkbox')) fireEvent.click(box);
  acceptLegalDocuments.mockRejectedValueOnce(failure);
  fireEvent.click(confirm);
  await screen.findByText(text);
});

test('a sign-out that failed says so on both screens', () => {
  const notice = 'Не удалось подтвердить выход. Проверьте подключение и повторите.';
  open(notice);
  screen.getByText(notice);
  // Without this the notice of the first screen would still be in the document, and the lookup
  // below would not prove anything about the second.
  cleanup();
  render(
    <LegalStatusUnavailableScreen
      pending={false}
      connectionNotice={notice}
      onRetry={() => {}}
      onLogout={() => {}}
    />,
  );
  screen.getByText(notice);
});

test('after a sign-out that did not succeed the documents can still be accepted', async () => {
  const { acceptLegalDocuments, onAccepted, confirm } = open();
  for (const box of screen.getAllByRole('checkbox')) fireEvent.click(box);
  let answerLate = (_status: LegalStatus) => {};
  // The promise executor runs at once, so answerLate is the real resolver before the button is
  // clicked.
  acceptLegalDocuments.mockReturnValueOnce(
    new Promise((resolve) => {
      answerLate = resolve;
    }),
  );
  fireEvent.click(confirm);
  fireEvent.click(screen.getByRole('button', { name: 'Выйти' }));
  // The answer belongs to a submission that the click on sign-out has made outdated, so it must
  // not be reported.
  answerLate(status);
  await Promise.resolve();
  expect(onAccepted).not.toHaveBeenCalled();

  acceptLegalDocuments.mockResolvedValueOnce(allowed);
  fireEvent.click(confirm);
  // Exactly one call is expected, with the result of the second submission; the late answer has
  // not slipped in.
  await vi.waitFor(() => expect(onAccepted.mock.calls).toEqual([[allowed]]));
});
