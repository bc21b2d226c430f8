// What scripts can do with the engine's objects.

console.print("Formats that this installation writes:");
Object.keys(AudioFileFormat).forEach(function (name) {
    var format = new AudioFileFormat(AudioFileFormat[name]);
    console.print("  " + name + ": " + format.title + " (." + format.extensions.join(", .") + ")");
});

// An envelope that falls to half its height within a second, in ten steps.
for (var step = 0; step <= 10; ++step)
    volume.insertKeyframe(step * 4800, 1 - step / 20);
console.print("The volume's envelope:");
volume.keyframes.forEach(function (keyframe) {
    console.print("  " + (keyframe.sample / 48000).toFixed(1) + " s  " + keyframe.value.toFixed(2));
});

// What can't be done says so.
try {
    volume.insertKeyframe("now");
} catch (error) {
    console.print(error.message);
}

// A path that leads nowhere is refused, and the old one stays.
var request = new DocumentOpenParameter();
request.path = "/no/such/file.wav";
console.print(request.path === "" ? "There is no such file" : "It is there");
