import { expect, test } from 'vitest';
import { pictureTag, takePictures } from './pictureMarks';

const picture = { cid: 7, path: '/chat-images', name: 'img-1766000000000-a1b2c3.png' };

test('a message can show pictures of the chat, but no other files of the server', () => {
  expect(takePictures(pictureTag(picture))).toEqual({ text: '', pictures: [picture] });
  expect(takePictures(`Sieh mal ${pictureTag(picture)}`)).toEqual({ text: 'Sieh mal', pictures: [picture] });
  for (const other of [
    '[img]7/secret/a.png[/img]',
    '[img]7/chat-images/../a.png[/img]',
    '[img]https://example.org/a.png[/img]',
    '[img]7/chat-images/[/img]',
  ])
    expect(takePictures(other)).toEqual({ text: other, pictures: [] });
});
