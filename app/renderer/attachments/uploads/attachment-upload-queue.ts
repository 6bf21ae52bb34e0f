import {
  ApiError,
  type ChatsClient,
  type ContentFormat,
  type DraftVersion,
  type Mention,
  type PartUploader,
  type SendMessageOptions,
  type UploadAnswer,
} from '@nadri/api-client';
import {
  ATTACHMENT_SIZE_LIMIT_TEXT,
  exceedsAttachmentSizeLimit,
  usesMultipartUpload,
} from '@nadri/shared/attachments/upload-limits';
import { createStore } from 'zustand/vanilla';
import { LimitedRequests } from '../../content/limited-requests';
import { until } from '../../core/until';
import { userErrorMessage } from '../../core/user-error-message';

/** Files of a message, and requests for all messages together: the page has few connections to the service. */
const UPLOADS_AT_ONCE = 3;
/** A chat that can't be read just then is asked again after this time, which doubles up to the longest. */
const FIRST_LOOK_MS = 2_000;
const LONGEST_LOOK_MS = 60_000;
/** Progress is published no more often than a user can notice. */
const PROGRESS_PAUSE_MS = 50;

export const AUDIO_MULTIPART_UNAVAILABLE_TEXT =
  'Сервис загрузки аудио больше 25 МБ пока недоступен. Повторите попытку позже.';

/** One message with files for a plain chat. */
export interface AttachmentUploadRequest {
  chatId: string;
  senderId: string;
  /** May be empty. */
  caption: string;
  contentFormat: ContentFormat;
  linkPreviewDisabled: boolean;
  replyToMessageId?: string | undefined;
  mentions: Mention[];
  /** Awaited before the message is sent. Never fails. */
  prepareDraft(): Promise<DraftVersion | undefined>;
  onDraftSent(version: DraftVersion): void;
  /** The service has the message. It may be called twice. */
  onSent(): void;
  /** Called when the user cancels the message. */
  onCancelled(): void;
  /** In the order in which the message will show them. */
  files: { file: File; displayMode: 'media' | 'file' }[];
}

export interface AttachmentUploadFile {
  readonly id: string;
  readonly file: File;
  readonly displayMode: 'media' | 'file';
  /** From 0 to 100. */
  readonly progress: number;
  readonly status: 'queued' | 'uploading' | 'uploaded' | 'error';
  readonly error?: string | undefined;
}

/** A message being uploaded, as the chat shows it. Unchanged parts stay the same objects. */
export interface AttachmentUploadJob
  extends Readonly<
    Pick<
      AttachmentUploadRequest,
      'chatId' | 'senderId' | 'caption' | 'contentFormat' | 'linkPreviewDisabled' | 'replyToMessageId'
    >
  > {
  readonly id: string;
  readonly clientMessageId: string;
  readonly queuedAt: number;
  readonly files: readonly AttachmentUploadFile[];
  readonly progress: number;
  readonly status: 'uploading' | 'error';
}

type Attachment = UploadAnswer['attachment'];

export interface AttachmentUploadCompletion {
  readonly job: AttachmentUploadJob;
  readonly messageId: string;
}

/** Resolves with whether the chat can do without the upload: the message is in its list, or nobody sees the chat. */
type CompletionListener = (completion: AttachmentUploadCompletion) => Promise<boolean>;

interface QueueServices {
  readonly chatsApi: Pick<ChatsClient, 'uploadAttachment' | 'sendMessage' | 'deleteAttachment'>;
  readonly uploadPart: PartUploader;
}

interface FileWork {
  view: AttachmentUploadFile;
  /** The running upload's; a different one means that this upload was replaced. */
  upload: AbortController | null;
  attachment: Attachment | null;
}

interface Job {
  readonly id: string;
  readonly request: AttachmentUploadRequest;
  readonly queuedAt: number;
  files: FileWork[];
  isRunning: boolean;
  /** The message may have been sent already, so it can't be cancelled. */
  isSending: boolean;
  draftVersion: DraftVersion | undefined;
  /** Known once the service has the message. */
  messageId: string | undefined;
  view: AttachmentUploadJob | null;
}

/** Uploads the files of one account's plain chats, then sends each message; also while other chats are open. */
export class AttachmentUploadQueue {
  /** Oldest first. */
  readonly state = createStore<{ readonly jobs: readonly AttachmentUploadJob[] }>(() => ({ jobs: [] }));
  private readonly jobs = new Map<string, Job>();
  private readonly listeners = new Set<CompletionListener>();
  private readonly requests = new LimitedRequests(UPLOADS_AT_ONCE);
  private progressTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly services: QueueServices) {}

  /** Returns the job's id. */
  enqueue(request: AttachmentUploadRequest): string {
    const id = crypto.randomUUID();
    const files = request.files.map(({ file, displayMode }, index): FileWork => {
      const isTooLarge = exceedsAttachmentSizeLimit(file);
      const view: AttachmentUploadFile = {
        id: `${id}-${index}`,
        file,
        displayMode,
        progress: 0,
        ...(isTooLarge ? { status: 'error', error: ATTACHMENT_SIZE_LIMIT_TEXT } : { status: 'queued' }),
      };
      return { view, upload: null, attachment: null };
    });
    const job: Job = {
      id,
      request,
      queuedAt: Date.now(),
      files,
      isRunning: false,
      isSending: false,
      draftVersion: undefined,
      messageId: undefined,
      view: null,
    };
    this.jobs.set(id, job);
    this.publish(job);
    void this.run(job);
    return id;
  }

  /** The upload stays until all listeners let it go. Returns a function that unsubscribes. */
  onCompleted(listener: CompletionListener): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  /** Resolves once nothing is on its way. What has failed waits for the user. */
  allSent(): Promise<void> {
    return until(
      () => !this.state.getState().jobs.some(({ status }) => status === 'uploading'),
      [this.state],
    );
  }

  cancel(jobId: string): void {
    const job = this.jobs.get(jobId);
    if (!job || job.isSending) return;
    this.drop(job);
    for (const file of job.files) this.discard(file);
    job.request.onCancelled();
  }

  retryFile(jobId: string, fileId: string): void {
    const job = this.jobs.get(jobId);
    const file = job?.files.find(({ view }) => view.id === fileId);
    if (!job || file?.view.status !== 'error' || exceedsAttachmentSizeLimit(file.view.file)) return;
    const isUploaded = file.attachment !== null;
    this.change(job, file, {
      error: undefined,
      progress: isUploaded ? 100 : 0,
      status: isUploaded ? 'uploaded' : 'queued',
    });
    void this.run(job);
  }

  removeFile(jobId: string, fileId: string): void {
    const job = this.jobs.get(jobId);
    const file = job?.files.find(({ view }) => view.id === fileId);
    if (!job || !file || job.isSending) return;
    if (job.files.length === 1) {
      this.cancel(jobId);
      return;
    }
    job.files = job.files.filter((other) => other !== file);
    this.discard(file);
    this.publish(job);
    void this.run(job);
  }

  /** The message's event has arrived, perhaps before the response, or in place of one that was lost. */
  acknowledge(clientMessageId: string, messageId: string): void {
    const job = [...this.jobs.values()].find(({ id }) => clientMessageIdOf(id) === clientMessageId);
    if (!job || job.messageId) return;
    job.messageId = messageId;
    this.draftSent(job);
    if (!job.isSending) void this.complete(job, messageId);
  }

  /** Cancels everything, or all of one chat, also what is being sent; late responses are ignored. */
  cancelAll(chatId?: string): void {
    for (const job of [...this.jobs.values()]) {
      if (chatId && job.request.chatId !== chatId) continue;
      job.isSending = false;
      this.cancel(job.id);
    }
  }

  private isCurrent(job: Job): boolean {
    return this.jobs.get(job.id) === job;
  }

  private async run(job: Job): Promise<void> {
    if (!this.isCurrent(job) || job.isSending || job.isRunning) return;
    job.isRunning = true;
    const fresh = job.files.filter(({ view }) => view.status === 'queued');
    const queued = fresh.values();
    const work = async () => {
      for (const file of queued) {
        if (!this.isCurrent(job)) return;
        if (file.view.status === 'queued' && job.files.includes(file)) await this.upload(job, file);
      }
    };
    await Promise.all(Array.from({ length: UPLOADS_AT_ONCE }, work));
    if (this.isCurrent(job) && job.files.every(({ view }) => view.status === 'uploaded'))
      await this.send(job, fresh);
    job.isRunning = false;
    // Retried meanwhile.
    if (job.files.some(({ view }) => view.status === 'queued')) void this.run(job);
  }

  private async upload(job: Job, file: FileWork): Promise<void> {
    const { chatsApi, uploadPart } = this.services;
    const { file: source, displayMode } = file.view;
    const upload = new AbortController();
    file.upload = upload;
    const isWanted = () => file.upload === upload && this.isCurrent(job);
    this.change(job, file, { status: 'uploading' });
    try {
      const { attachment } = await chatsApi.uploadAttachment(job.request.chatId, source, {
        displayMode,
        signal: upload.signal,
        partUploader: usesMultipartUpload(source) ? uploadPart : undefined,
        inTurn: (send) => this.requests.run(send),
        onProgress: (progress) => {
          if (isWanted()) this.progressed(job, file, progress);
        },
      });
      if (!isWanted()) {
        this.deleteAttachment(attachment);
        return;
      }
      file.attachment = attachment;
      this.change(job, file, { status: 'uploaded', progress: 100 });
    } catch (error) {
      const reason = (await readFailure(source)) ?? error;
      if (isWanted()) this.change(job, file, { status: 'error', error: uploadErrorMessage(reason, source) });
    }
  }

  private async send(job: Job, fresh: readonly FileWork[]): Promise<void> {
    const { request } = job;
    job.isSending = true;
    try {
      job.draftVersion ??= await request.prepareDraft();
      if (!this.isCurrent(job)) return;
      const attachments = job.files.map(({ attachment }) => attachment!);
      const options: SendMessageOptions = {
        clientMessageId: clientMessageIdOf(job.id),
        attachmentIds: attachments.map(({ id }) => id),
        linkPreviewDisabled: request.linkPreviewDisabled,
        draftVersion: job.draftVersion,
        contentFormat: request.contentFormat,
        mentions: request.mentions,
        replyToMessageId: request.replyToMessageId,
      };
      const answer = await this.services.chatsApi.sendMessage(
        request.chatId,
        request.caption || undefined,
        options,
      );
      if (!this.isCurrent(job)) return;
      job.messageId = answer.messageId;
      this.draftSent(job);
      await this.complete(job, answer.messageId);
    } catch (error) {
      if (!this.isCurrent(job)) return;
      if (job.messageId) {
        await this.complete(job, job.messageId);
        return;
      }
      job.isSending = false;
      // The service forgets files that no message has used for a day.
      const hasOlder = job.files.some((file) => !fresh.includes(file));
      if (hasOlder && error instanceof ApiError && error.status === 400) {
        for (const file of job.files) {
          file.attachment = null;
          this.change(job, file, { status: 'queued', progress: 0 });
        }
        return;
      }
      const [first] = job.files;
      if (first) {
        this.change(job, first, { status: 'error', error: userErrorMessage(error) });
      }
    }
  }

  /** The message is out, and must not seem lost before its chat shows it. */
  private async complete(job: Job, messageId: string): Promise<void> {
    job.isSending = true;
    const completion = { job: viewOf(job), messageId };
    let pause = FIRST_LOOK_MS;
    while (this.isCurrent(job)) {
      const answers = await Promise.all([...this.listeners].map((listener) => listener(completion)));
      if (answers.every(Boolean)) break;
      await new Promise((resolve) => setTimeout(resolve, pause));
      pause = Math.min(2 * pause, LONGEST_LOOK_MS);
    }
    if (this.isCurrent(job)) this.drop(job);
  }

  private draftSent(job: Job): void {
    const { draftVersion, request } = job;
    job.draftVersion = undefined;
    if (draftVersion) request.onDraftSent(draftVersion);
    request.onSent();
  }

  private discard(file: FileWork): void {
    const { upload, attachment } = file;
    file.upload = null;
    upload?.abort();
    if (attachment) this.deleteAttachment(attachment);
  }

  /** If this fails, the service deletes it after a day. */
  private deleteAttachment({ id }: Attachment): void {
    this.services.chatsApi.deleteAttachment(id).catch(() => {});
  }

  private change(job: Job, file: FileWork, change: Partial<AttachmentUploadFile>): void {
    file.view = { ...file.view, ...change };
    this.publish(job);
  }

  private progressed(job: Job, file: FileWork, progress: number): void {
    file.view = { ...file.view, progress };
    job.view = null;
    this.progressTimer ??= setTimeout(() => this.publish(), PROGRESS_PAUSE_MS);
  }

  private drop(job: Job): void {
    this.jobs.delete(job.id);
    this.publish();
  }

  private publish(changed?: Job): void {
    clearTimeout(this.progressTimer);
    this.progressTimer = undefined;
    if (changed) changed.view = null;
    this.state.setState({ jobs: [...this.jobs.values()].map(viewOf) });
  }
}

export const clientMessageIdOf = (jobId: string): string => `desktop-attachments-${jobId}`;

function viewOf(job: Job): AttachmentUploadJob {
  if (job.view) return job.view;
  const { id, request, queuedAt } = job;
  const files = job.files.map(({ view }) => view);
  const total = files.reduce((sum, { progress }) => sum + progress, 0);
  const { chatId, senderId, caption, contentFormat, linkPreviewDisabled, replyToMessageId } = request;
  job.view = {
    id,
    clientMessageId: clientMessageIdOf(id),
    queuedAt,
    chatId,
    senderId,
    caption,
    contentFormat,
    linkPreviewDisabled,
    replyToMessageId,
    files,
    progress: files.length > 0 ? Math.round(total / files.length) : 0,
    status: files.some(({ status }) => status === 'error') ? 'error' : 'uploading',
  };
  return job.view;
}

/** For a file that has changed on the disk, the request only says that it failed. */
const readFailure = (file: File): Promise<unknown> =>
  file
    .slice(0, 1)
    .arrayBuffer()
    .then(
      () => undefined,
      (error) => error,
    );

/** Services that don't support long recordings yet reject them as an invalid request. */
function uploadErrorMessage(error: unknown, file: File): string {
  const isRefusedAudio =
    error instanceof ApiError &&
    error.status === 400 &&
    file.type.startsWith('audio/') &&
    usesMultipartUpload(file) &&
    /^Request failed with status 400$|mimeType must be one of the following values/i.test(error.message);
  return isRefusedAudio ? AUDIO_MULTIPART_UNAVAILABLE_TEXT : userErrorMessage(error);
}
