async function ask(what) {
  const sounds = await (await fetch(what, { method: 'POST' })).json();
  const buttons = sounds.map((name, number) => {
    const button = document.createElement('button');
    button.textContent = `${number + 1}  ${name.replace(/\.wav$/i, '')}`;
    button.onclick = () => ask(`/play?number=${number}`);
    return button;
  });
  document.querySelector('main').replaceChildren(...buttons);
}
document.querySelector('#add').onclick = () => ask('/add');
ask('/sounds');
