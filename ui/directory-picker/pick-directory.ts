import { failureWords } from '#contract/failure.ts';
import type { Folder, FolderService } from '#contract/host-services.ts';
import type { Pickers } from '#contract/platform/files.ts';
import { QuestionQueue } from '#ui/controls/question-queue.ts';

export interface DirectoryQuestion {
  folders: FolderService;
  startUri: string | null;
}

/** What `DirectoryPicker` shows. */
export const directoryQueue = new QuestionQueue<DirectoryQuestion, Folder>();

/** Lets the user choose among the folders of the host's machine. */
export function createDirectoryPicker(folders: FolderService): Pickers['pickDirectory'] {
  return async (startUri) => {
    const folder = await directoryQueue.ask({ folders, startUri: startUri ?? null });
    if (!folder) throw new Error(failureWords.cancelled);
    return folder;
  };
}
