import { t } from '../../texts';

// For the dialog in which a picture is chosen.
export const pictureFilter = () => ({
  name: t('pictures.kind'),
  extensions: ['png', 'jpg', 'jpeg', 'gif', 'webp'],
});

// The pictures that somebody has pasted or dropped.
export const picturesIn = ({ files }: DataTransfer): File[] =>
  [...files].filter(({ type }) => /^image\/(png|jpeg|gif|webp)$/.test(type));
