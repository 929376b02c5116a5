// Creates `window.kq`, with which a page talks to the program. It runs in our own pages before all other
// scripts. `hasGraphicsCard`: whether the page may use animations. `hasReader`: whether the browser sends the
// page's content to a screen reader. `popouts`: the URL that opens a pop-out with `window.open`.
const listeners = new Set();
const waiting = new Map();
// The beginning of each call's id. It changes when the page is reloaded, so that the new page ignores answers
// to calls of the old one.
const visit = `${performance.timeOrigin}:`;
let calls = 0;
let label; // the window's label; undefined while the page is only preloaded
let tellName;
let close = null; // called when the user closes the window
const named = new Promise(known => (tellName = known));

// Requests the next events by a message that this page sends to itself. So the page first finishes its work
// for the last events, most of all drawing. A timer could not do this, because it would not run in a hidden
// page.
const eventsTaken = new MessageChannel();
eventsTaken.port2.onmessage = () => bridge.then(program => program.took_events());

async function settle(program, id, ok, text, file) {
    const call = waiting.get(id);
    waiting.delete(id);
    if (!call) return;
    const answer = JSON.parse(text);
    if (!ok) {
        const {text, ...more} = answer;
        return call.reject(Object.assign(new Error(text), more));
    }
    if (file) answer[file] = await receiveFile(program, id);
    call.resolve(answer);
}

function tellListeners(text) {
    for (const record of JSON.parse(text)) {
        for (const listener of [...listeners]) {
            try {
                listener(record);
            } catch (error) {
                reportError(error);
            }
        }
    }
    eventsTaken.port1.postMessage(null);
}

const bridge = new Promise(connected => {
    // After a crash, the browser sometimes gives the next page no `qt`, and so no way to the program.
    // `PageWatch` then loads the page again.
    if (!window.qt) return void (window.isLost = true);
    new QWebChannel(qt.webChannelTransport, ({objects: {program}}) => {
        program.answered.connect((...answer) => settle(program, ...answer));
        program.happened.connect(tellListeners);
        program.named.connect((name, route) => {
            label = name;
            tellName(route);
        });
        program.closes.connect(() => {
            close?.();
            // Tells the program that the page now decides about the window. If `close` throws an error, this
            // call is skipped, and the program closes the window.
            program.closes_itself();
        });
        program.begin();
        connected(program);
    });
});

// A call or an answer can contain a file: a member that is a Uint8Array. The file is sent separately from the
// text, in pieces.
async function receiveFile(program, id) {
    const pieces = [];
    for (let text; (text = atob(await program.next_piece(id)));) {
        const piece = new Uint8Array(text.length);
        for (let i = 0; i < piece.length; ++i) piece[i] = text.charCodeAt(i);
        pieces.push(piece);
    }
    return new Uint8Array(await new Blob(pieces).arrayBuffer());
}

async function sendFile(program, id, bytes) {
    const size = 3 << 20;
    for (let at = 0; at < bytes.length; at += size) {
        const reader = new FileReader();
        reader.readAsDataURL(new Blob([bytes.subarray(at, at + size)]));
        await new Promise(read => (reader.onload = read));
        await program.send_piece(id, reader.result.split(',')[1]);
    }
}

const call = (method, name, value) => new Promise((resolve, reject) => {
    // Only objects can contain files. `Object.entries` of a string would return every letter.
    const members = typeof value === 'object' ? Object.entries(value ?? {}) : [];
    const [file = '', bytes] = members.find(([, member]) => member instanceof Uint8Array) ?? [];
    const text = JSON.stringify(file ? {...value, [file]: null} : value ?? null);
    const id = visit + ++calls;
    waiting.set(id, {resolve, reject});
    bridge.then(async program => {
        if (file) await sendFile(program, id, bytes);
        program[method](id, String(name), text, file);
    });
});

Object.defineProperty(window, 'kq', {
    value: Object.freeze({
        get label() { return label; },
        named,
        hasGraphicsCard,
        popouts,
        readOut: hasReader ? text => void bridge.then(program => program.read_out(text)) : undefined,
        lastAccent: () => bridge.then(program => program.last_accent()),
        drawn: () => void bridge.then(program => program.has_drawn()),
        closeBy(next) {
            if (!next !== !close) bridge.then(program => program.hold_window(!!next));
            close = next;
        },
        ipc: (channel, payload) => call('request', channel, payload),
        shell: (command, args) => call('command', command, args),
        // Calls a listener for each event {channel, args}. The first listener also gets all earlier events.
        on(listener) {
            if (!listeners.size) bridge.then(program => program.listen());
            listeners.add(listener);
            return () => void listeners.delete(listener);
        },
    }),
});
