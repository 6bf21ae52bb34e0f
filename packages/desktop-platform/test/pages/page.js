// Reports a click on #inside to the host as the message 'clicked', by the bridge exposed as api.
document.querySelector('#inside').addEventListener('click', () => window.api.send('clicked', 'inside'));
