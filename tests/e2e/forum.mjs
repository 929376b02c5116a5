// Fakes the maker's forum. It logs users in, signs their identity and stores their badges.
import { generateKeyPairSync, sign } from 'node:crypto';

// There is a single account: name "ann", password "pass-word", key "the-key".
export function openForum({ answers }) {
  const { privateKey, publicKey } = generateKeyPairSync('rsa', { modulusLength: 2048 });
  const names = ['', 'Early Supporter', 'Gold', 'Translator', '<b>Bold</b>, "quoted"'];
  const badges = (ids) => ids.map((id) => ({ id, name: names[id], image_url: forum.pictures[id] }));
  const forum = {
    keys: publicKey.export({ type: 'spki', format: 'pem' }),
    owned: [1, 2, 3],
    chosen: [1],
    pictures: {}, // the addresses of badge pictures by badge id; usually the forum sends none
    // The forum signs data about the user. This is the age of these data in hours.
    age: 0,
  };
  const proven = () => {
    const data = JSON.stringify({
      user_id: 7,
      user_name: 'Ann',
      badges: badges(forum.chosen),
      data_age: Date.now() - forum.age * 3_600_000,
    });
    const proof = sign('sha256', Buffer.from(data), privateKey).toString('base64');
    return { status: 'ok', user_id: 7, data, sign: proof, 'auth-key': 'the-key' };
  };
  const bodyOf = async (request) => (await request.toArray()).join('');

  answers['/'] = async (request, response) => {
    const fields = new URLSearchParams(await bodyOf(request));
    const isRenewal = request.url.includes('/renew&auth_key=the-key&');
    const knows = isRenewal || (fields.get('username') === 'ann' && fields.get('password') === 'pass-word');
    response.end(JSON.stringify(knows ? proven() : { status: 'error', error_message: 'Wrong name or password' }));
  };
  answers['/api/badges.php'] = async (request, response) => {
    const { action, auth_key, badge_ids, code } = JSON.parse(await bodyOf(request));
    const say = (answer) => response.end(JSON.stringify(answer));
    if (auth_key !== 'the-key') return say({ ok: false, error: 'Who are you?' });
    if (action === 'equip') forum.chosen = badge_ids;
    if (action === 'redeem') {
      if (code !== 'MARKUP') return say({ ok: false, error: 'There is no such code' });
      forum.owned.push(4);
    }
    say({
      ok: true,
      equip_max: 3,
      owned: badges(forum.owned),
      badges: badges(forum.chosen).map((badge, slot) => ({ ...badge, slot: slot + 1 })),
      redeemed: action === 'redeem' ? badges([4])[0] : null,
    });
  };
  return forum;
}
