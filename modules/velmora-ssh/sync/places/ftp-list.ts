import { parseList } from 'basic-ftp';

export const namesInList = (list: string): string[] => parseList(list).map(({ name }) => name);
