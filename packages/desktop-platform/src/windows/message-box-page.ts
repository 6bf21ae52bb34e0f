/** What the page of a message box is told. */
export interface MessageBoxPage {
  /** One-way channel for its size and the answer. */
  channel: string;
  title: string;
  message: string;
  detail?: string;
  buttons: string[];
  defaultId: number;
  cancelId: number;
  checkbox?: { label: string; checked: boolean };
}
