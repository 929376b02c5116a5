import { request } from '../backend/backend';
import { t } from '../texts';

// The path of a picture that the user chooses; null if they cancel.
export async function pickPicture(title: string): Promise<string | null> {
  const filters = [{ name: t('pictures.kind'), extensions: ['png', 'jpg', 'jpeg', 'gif', 'webp'] }];
  return (await request('app:show-open-dialog', { title, filters })) as string | null;
}

export const isPicture = ({ type }: File): boolean => /^image\/(png|jpeg|gif|webp)$/.test(type);

// The pictures among the files that the user has pasted or dropped.
export const picturesIn = ({ files }: DataTransfer): File[] => [...files].filter(isPicture);
