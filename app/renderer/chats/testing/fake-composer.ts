/*
 * A composer for tests with a real store behind it. Writing, replying and editing change the
 * store, so a component under test shows the result, while sending and the handling of attachments
 * and voice notes only add a line to the asked array. A test can start from any state, since its
 * fields are laid over a copy of the empty composer.
 */
import { createStore } from 'zustand/vanilla';
import { type Composer, type ComposerState, type ComposerTarget, emptyComposer } from '../composer/composer';

/** Keeps what is written, and notes everything else that it is asked to do. */
export function fakeComposer(
  target: ComposerTarget,
  state: Partial<ComposerState> = {},
): Composer & { asked: unknown[][] } {
  const asked: unknown[][] = [];
  const store = createStore<ComposerState>(() => ({ ...emptyComposer, ...state }));
  const note =
    (name: string) =>
    (...input: unknown[]) => {
      asked.push([name, ...input]);
    };
  // Drops the arguments: a submit is noted as ['submit'], whatever it was called with.
  const noteLater = (name: string) => async () => note(name)();
  let isShown = false;
  return {
    asked,
    target,
    state: store,
    get isShown() {
      return isShown;
    },
    // A flag and not a count: the function returned by an earlier call also ends a later one.
    show() {
      isShown = true;
      return () => {
        isShown = false;
      };
    },
    change: (value) => store.setState(value),
    stopTyping: () => {},
    startReply: (messageId, quote) =>
      store.setState({ reply: { messageId, quote }, focusAt: { start: 0, end: 0 } }),
    cancelReply: () => store.setState({ reply: null }),
    // A message without text opens as an empty field.
    startEdit: ({ id, text }) => store.setState({ editingMessageId: id, text: text ?? '' }),
    cancelEdit: () => store.setState({ editingMessageId: null, text: '' }),
    submit: noteLater('submit'),
    clearErrors: note('clearErrors'),
    // The files are spread: two of them give ['addFiles', one, two].
    addFiles(files) {
      note('addFiles')(...files);
      return true;
    },
    changeFiles: note('changeFiles'),
    changeCaption: note('changeCaption'),
    closeAttachments: note('closeAttachments'),
    clearAttachmentError: note('clearAttachmentError'),
    sendAttachments: noteLater('sendAttachments'),
    cancelPendingSend: noteLater('cancelPendingSend'),
    sendVoiceNote: note('sendVoiceNote'),
    retryVoiceNote: note('retryVoiceNote'),
    discardVoiceNote: note('discardVoiceNote'),
    resolveDraftConflict: note('resolveDraftConflict'),
  };
}
